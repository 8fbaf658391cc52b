/*
 * Mounts the approval card several times for two approvals, with the chat store replaced, to show
 * that the draft of a rejection outlives the component. It belongs to one approval id, so the
 * second card has no text field, and it is gone once the answer has been given.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { i18n } from '@/i18n'
import type { PendingApprovalItem } from '../../composables/composer/usePendingApprovals'
import ComposerPanelApproval from './composer-panel-approval.vue'

/**
 * The mock factory below is moved above the imports, so the object it returns must be hoisted too.
 */
const chat = vi.hoisted(() => ({ respondToolApproval: vi.fn(() => true) }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => chat }))

function show(id: string) {
  const approval = { approval_id: id, status: 'pending' }
  const item = { id, approval, toolName: 'permission', block: {} } as PendingApprovalItem
  return mount(ComposerPanelApproval, { props: { item, queueSize: 1 }, global: { plugins: [i18n] } })
}

it('keeps a half-written reason while the pane shows another chat, until it is given', async () => {
  const card = show('first')
  await card.get('[data-rejects]').trigger('click')
  await card.get('textarea').setValue('Not on a Friday')
  card.unmount()
  expect(show('second').find('textarea').exists()).toBe(false)

  const again = show('first')
  expect(again.get('textarea').element.value).toBe('Not on a Friday')
  await again.findAll('button').at(-1)!.trigger('click')
  expect(chat.respondToolApproval.mock.calls[0]).toContain('Not on a Friday')
  again.unmount()
  expect(show('first').find('textarea').exists()).toBe(false)
})
