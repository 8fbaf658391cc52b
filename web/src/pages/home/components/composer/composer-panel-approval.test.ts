import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { createI18n } from 'vue-i18n'
import type { PendingApprovalItem } from '../../composables/composer/usePendingApprovals'
import ComposerPanelApproval from './composer-panel-approval.vue'

const chat = vi.hoisted(() => ({ respondToolApproval: vi.fn(() => true) }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => chat }))

function show(id: string) {
  const approval = { approval_id: id, status: 'pending' }
  const block = { id: 1, type: 'tool', name: 'exec', toolName: 'exec', running: true, approval }
  const item = { id, approval, toolCallId: '', toolName: 'exec', block } as unknown as PendingApprovalItem
  return mount(ComposerPanelApproval, {
    props: { item, queueSize: 1 },
    global: { plugins: [createI18n({ legacy: false, missingWarn: false, fallbackWarn: false })] },
  })
}

it('keeps a half-typed reason for a rejection while the pane shows another chat, until it is sent', async () => {
  const card = show('first')
  await card.get('[data-rejects]').trigger('click')
  await card.get('textarea').setValue('Wrong berth')
  card.unmount()
  expect(show('second').find('textarea').exists()).toBe(false)

  const again = show('first')
  expect(again.get('textarea').element.value).toBe('Wrong berth')
  await again.findAll('button').at(-1)!.trigger('click')
  expect(chat.respondToolApproval.mock.lastCall).toEqual(expect.arrayContaining(['reject', 'Wrong berth']))
  again.unmount()
  expect(show('first').find('textarea').exists()).toBe(false)
})
