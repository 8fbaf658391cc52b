import { expect, it } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import PermissionBoxes from './permission-boxes.vue'

it.each([
  [['manage'], 'Can manage', ['chat', 'workspace_read', 'workspace_write', 'workspace_exec']],
  [['manage'], 'Read files', ['chat', 'workspace_exec']],
  [['manage'], 'Write files', ['chat', 'workspace_read', 'workspace_exec']],
  [['chat'], 'Write files', ['chat', 'workspace_read', 'workspace_write']],
  [['workspace_write'], 'Read files', []],
])('turns %j, by a click on "%s", into %j', async (permissions, label, expected) => {
  const { wrapper } = await mountWithAnswers(PermissionBoxes, { permissions }, {})
  await wrapper.get(`[aria-label="${label}"]`).trigger('click')
  expect(wrapper.emitted('change')?.[0]?.[0]).toEqual(expected)
})
