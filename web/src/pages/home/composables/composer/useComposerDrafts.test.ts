import { flushPromises } from '@vue/test-utils'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { clearKeptValues } from '@/utils/kept-values'
import { keepChoices, readChoices } from './kept-choices'
import { useComposerDrafts } from './useComposerDrafts'

const windows = vi.hoisted(() => ({ current: '', open: new Set<string>() }))
vi.mock('@/utils/window-identity', () => ({
  windowId: () => windows.current,
  openWindowIds: async () => windows.open,
}))

function goToWindow(id: string, ...othersOpen: string[]) {
  windows.current = id
  windows.open = new Set([id, ...othersOpen])
}

let lastTab: number
let openTab = ''
beforeEach(() => {
  lastTab = 10
  openTab = ''
  localStorage.clear()
  clearKeptValues()
  goToWindow('first')
})

function composer({ botId = 'mira', tabId = 'chat:1', sessionId = 'harbour' } = {}) {
  const [bot, session, inputText] = [ref(botId), ref(sessionId), ref('')]
  const scope = effectScope()
  scope.run(() =>
    useComposerDrafts({
      botId: () => bot.value,
      tabId: () => tabId,
      sessionId: () => session.value,
      isReadOnly: () => session.value === 'read-only',
      inputText,
      hasOpenTab: ({ key }) => key === openTab,
      openDraftBehind: () => `chat:${(lastTab += 1)}`,
    }),
  )
  return { bot, session, inputText, close: () => scope.stop() }
}

function type(text: string, place?: Parameters<typeof composer>[0]) {
  const { inputText, close } = composer(place)
  inputText.value = text
  close()
}

async function textOnOpening(place?: Parameters<typeof composer>[0]) {
  const { inputText, close } = composer(place)
  await flushPromises()
  close()
  return inputText.value
}

it('keeps a text for each bot and tab', async () => {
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
  expect(await textOnOpening({ botId: 'atlas' })).toBe('For Atlas')
  expect(await textOnOpening()).toBe('For Mira')
})

describe('two windows whose tabs have one name', () => {
  beforeEach(async () => {
    type('About the harbour')
    goToWindow('second', 'first')
    expect(await textOnOpening()).toBe('')
    type('About prices', { sessionId: 'prices' })
  })

  it('each keep their own text', async () => {
    type('')
    goToWindow('first', 'second')
    expect(await textOnOpening()).toBe('About the harbour')
  })

  it('leave each text to its own chat after a restart, once', async () => {
    goToWindow('third')
    expect(await textOnOpening({ sessionId: 'other' })).toBe('')
    expect(await textOnOpening({ sessionId: 'prices' })).toBe('About prices')
    expect(await textOnOpening({ tabId: 'chat:2' })).toBe('About the harbour')
    openTab = 'mira:chat:2'
    expect(await textOnOpening({ tabId: 'chat:3' })).toBe('')
  })
})

it("leaves a closed window's text to its own tab while that is open", async () => {
  type('About the harbour')
  goToWindow('second')
  openTab = 'mira:chat:1'
  expect(await textOnOpening({ tabId: 'chat:2' })).toBe('')
  expect(await textOnOpening()).toBe('About the harbour')
})

it('has what was typed in a tab that is gone in the next tab with that chat', async () => {
  const newChat = { sessionId: '' }
  type('Half a thought', newChat)
  openTab = 'mira:chat:1'
  expect(await textOnOpening({ ...newChat, tabId: 'chat:2' })).toBe('')
  openTab = ''
  expect(await textOnOpening({ tabId: 'chat:2' })).toBe('')
  expect(await textOnOpening({ ...newChat, tabId: 'chat:2' })).toBe('Half a thought')
  openTab = 'mira:chat:2'
  expect(await textOnOpening(newChat)).toBe('')
})

it('leaves a text to its chat while the tab shows one that takes no messages', async () => {
  const { inputText, session, close } = composer({ sessionId: '' })
  inputText.value = 'Half a thought'
  session.value = 'read-only'
  await flushPromises()
  close()
  expect(await textOnOpening({ tabId: 'chat:2', sessionId: '' })).toBe('Half a thought')
})

it('gives a chat of its own to what another window wrote in its new chat, with its choices', async () => {
  const newChat = { sessionId: '' }
  type('From the first window', newChat)
  goToWindow('second', 'first')
  type('From the second window', newChat)
  keepChoices('mira:chat:1', { sessionId: '', files: ['tides.csv'] })
  goToWindow('third')
  expect(await textOnOpening(newChat)).toBe('From the first window')
  expect(await textOnOpening(newChat)).toBe('From the first window')
  expect(await textOnOpening({ ...newChat, tabId: 'chat:11' })).toBe('From the second window')
  expect((await readChoices('mira:chat:11', ''))?.files).toEqual(['tides.csv'])
  expect(lastTab).toBe(11)
})
