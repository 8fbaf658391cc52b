/*
 * Holds back the answers to two forks to check that a late success of the first does not close a
 * dialog that was meanwhile reopened for another turn.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { mountInChat } from '../chat-view.fixtures'
import ChatForkDialog from './chat-fork-dialog.vue'

const forks: ((isMade: boolean) => void)[] = []
const chat = {
  chatTargetFor: () => ({ session: { title: 'Harbour' } }),
  forkTurn: () => new Promise<boolean>((resolve) => forks.push(resolve)),
}
// Vitest hoists this call above the constants, so `chat` may be read only inside the returned
// function, which runs later.
vi.mock('@/store/chat-list', () => ({ useChatStore: () => chat }))
vi.mock('@/store/workspace-tabs', () => ({ useWorkspaceTabsStore: () => ({ activePanelIsChat: false }) }))

it('names a fork at another reply while a slow server still makes the one before', async () => {
  const dialog = mountInChat(ChatForkDialog, { props: { open: true, turnId: 'first' } })
  await flushPromises()
  document.querySelector('form')!.requestSubmit()
  await dialog.setProps({ open: false })
  await dialog.setProps({ open: true, turnId: 'second' })
  // The dialog now stands open for `second`, so this success must not emit anything.
  forks[0]!(true)
  await flushPromises()
  expect(dialog.emitted('update:open')).toBeUndefined()

  document.querySelector('form')!.requestSubmit()
  forks[1]!(true)
  await flushPromises()
  expect(dialog.emitted('update:open')).toEqual([[false]])
  dialog.unmount()
})
