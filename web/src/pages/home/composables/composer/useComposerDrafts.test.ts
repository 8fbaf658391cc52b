import { flushPromises } from '@vue/test-utils'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope, ref, shallowRef } from 'vue'
import type { AgentChoice } from '@/store/chat/types'
import { clearKeptValues } from '@/utils/kept-values'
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
  const chosenAgent = shallowRef<AgentChoice>()
  const scope = effectScope()
  scope.run(() =>
    useComposerDrafts({
      botId: () => bot.value,
      tabId: () => tabId,
      sessionId: () => session.value,
      isReadOnly: () => session.value === 'read-only',
      inputText,
      chosenAgent,
      hasOpenTab: ({ key }) => key === openTab,
      openDraftBehind: () => `chat:${(lastTab += 1)}`,
    }),
  )
  return { bot, session, inputText, chosenAgent, close: () => scope.stop() }
}

function type(text: string, place?: Parameters<typeof composer>[0], agent?: AgentChoice) {
  const { inputText, chosenAgent, close } = composer(place)
  chosenAgent.value = agent
  inputText.value = text
  close()
}

async function onOpening(place?: Parameters<typeof composer>[0]) {
  const { inputText, chosenAgent, close } = composer(place)
  await flushPromises()
  close()
  return [inputText.value, chosenAgent.value]
}
const textOnOpening = async (place?: Parameters<typeof composer>[0]) => (await onOpening(place))[0]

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

it('gives a chat of its own to what another window wrote in its new chat, with its agent', async () => {
  const newChat = { sessionId: '' }
  type('From the first window', newChat)
  goToWindow('second', 'first')
  type('From the second window', newChat, { agentId: 'codex' })
  goToWindow('third')
  expect(await textOnOpening(newChat)).toBe('From the first window')
  expect(await textOnOpening(newChat)).toBe('From the first window')
  expect(await onOpening({ ...newChat, tabId: 'chat:11' })).toEqual([
    'From the second window',
    { agentId: 'codex' },
  ])
  expect(lastTab).toBe(11)
})

it.each([
  ['an agent', { agentId: 'codex' }],
  ['the bot itself', null],
  ['nobody', undefined],
])('has %s back with the text of a new chat that it was chosen for', async (_, agent) => {
  const newChat = { sessionId: '' }
  type('Half a thought', newChat, agent)
  expect(await onOpening(newChat)).toEqual(['Half a thought', agent])
  goToWindow('second')
  expect(await onOpening({ ...newChat, tabId: 'chat:2' })).toEqual(['Half a thought', agent])
})

it('forgets the agent with the text, and when its tab shows a session', async () => {
  type('', { sessionId: '' }, { agentId: 'codex' })
  expect(await onOpening({ sessionId: '' })).toEqual(['', undefined])
  const { inputText, chosenAgent, session, close } = composer({ sessionId: '' })
  inputText.value = 'Half a thought'
  chosenAgent.value = { agentId: 'codex' }
  session.value = 'harbour'
  chosenAgent.value = undefined
  await flushPromises()
  session.value = ''
  await flushPromises()
  close()
  expect(await onOpening({ sessionId: '' })).toEqual(['Half a thought', undefined])
})
