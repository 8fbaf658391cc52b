/*
 * Checks that the delete dialog keeps to the bot for which it was opened, although the current bot
 * changes before the reader confirms.
 */
import { mount } from '@vue/test-utils'
import { createPinia, defineStore, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { i18n, i18nReady } from '@/i18n'
import SessionDialogs from './session-dialogs.vue'

it('deletes the session of its own bot when another one has come to the front meanwhile', async () => {
  await i18nReady
  setActivePinia(createPinia())
  const currentBotId = ref('mira')
  const removeSession = vi.fn<(id: string, botId?: string) => Promise<void>>(async () => {})
  // Pinia keeps stores by id, so using this one before the mount makes later lookups of 'chat'
  // find these two members.
  defineStore('chat', () => ({ currentBotId, removeSession }))()
  const dialogs = mount(SessionDialogs, { global: { plugins: [i18n] }, attachTo: document.body })
  dialogs.vm.openDelete({ id: 's' })
  await nextTick()
  currentBotId.value = 'juno'
  await nextTick()
  // The buttons are sought in the whole document, because a dialog may be rendered outside its
  // component's own element.
  const buttons = [
    ...document.querySelectorAll<HTMLElement>('[role=alertdialog] button, [role=dialog] button'),
  ]
  buttons.find(({ textContent }) => textContent.trim() === 'Confirm')?.click()
  expect(removeSession.mock.calls).toEqual([['s', 'mira']])
  dialogs.unmount()
})
