import { beforeEach, expect, it } from 'vitest'
import { effectScope, ref } from 'vue'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import { withTextGivenBack } from './useComposer'
import { readInputDraft, saveInputDraft, useComposerDrafts } from './useComposerDrafts'

beforeEach(() => localStorage.clear())

function composer(botId = 'mira', tabId = 'chat:1') {
  const [bot, tab, inputText] = [ref(botId), ref(tabId), ref('')]
  const scope = effectScope()
  scope.run(() => useComposerDrafts({ botId: () => bot.value, tabId: () => tab.value, inputText }))
  return { bot, tab, inputText, close: () => scope.stop() }
}

it('keeps a text for each bot and tab', () => {
  const { bot, inputText, close } = composer()
  inputText.value = 'For Mira'
  bot.value = 'atlas'
  expect(inputText.value).toBe('')
  inputText.value = 'For Atlas'
  bot.value = ''
  inputText.value = 'For nobody'
  bot.value = 'mira'
  expect(inputText.value).toBe('For Mira')
  close()
  expect(composer('atlas').inputText.value).toBe('For Atlas')
})

it('leaves alone what other windows have written meanwhile', () => {
  const { inputText } = composer()
  inputText.value = 'Ours'
  localStorage.setItem(
    'chat-input-drafts',
    JSON.stringify({ 'mira:chat:1': 'Ours', 'mira:chat:9': 'Theirs' }),
  )
  inputText.value = ''
  expect(readInputDraft('mira:chat:9')).toBe('Theirs')
  expect(readInputDraft('mira:chat:1')).toBe('')
})

it('starts anew when the record can not be read', () => {
  localStorage.setItem('chat-input-drafts', '["broken"')
  saveInputDraft('mira:chat:1', 'Hello')
  expect(readInputDraft('mira:chat:1')).toBe('Hello')
})

it('forgets everything when somebody signs out', () => {
  const { inputText } = composer()
  inputText.value = 'Private'
  notifyAuthSessionCleared('logout')
  expect(inputText.value).toBe('')
  expect(localStorage.getItem('chat-input-drafts')).toBeNull()
})

it.each([
  ['Lost', '', 'Lost'],
  ['Lost', ' \n', 'Lost'],
  ['Lost', 'Newer', 'Lost\n\nNewer'],
  ['Lost', 'Lost ', 'Lost '],
])('puts %j back before %j', (lost, typed, together) => {
  expect(withTextGivenBack(lost, typed)).toBe(together)
})
