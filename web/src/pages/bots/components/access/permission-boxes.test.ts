import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import BotUserAccess from './bot-user-access.vue'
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

it('gives no permission back that a colleague has taken away meanwhile', async () => {
  const grant = { id: 'eve', subject_type: 'user', permissions: ['chat', 'workspace_write'] }
  const list = 'GET /bots/b/user-access'
  const answers = { [list]: { items: [{ ...grant }] } }
  const { wrapper, puts } = await mountWithAnswers(BotUserAccess, { botId: 'b' }, answers)
  answers[list] = { items: [{ ...grant, permissions: ['chat'] }] }
  await wrapper.get('[aria-label="Run commands"]').trigger('click')
  await flushPromises()
  expect(puts).toEqual([{ permissions: ['chat', 'workspace_exec'] }])
})
