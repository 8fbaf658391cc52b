/*
 * Checks what becomes of the chosen bot and session after a reload, in a second window and when
 * people take turns on one device. A reload is played by building the store on a fresh Pinia over
 * the same browser storage, and another window by emptying the session storage as well. Both
 * helpers first wait a tick, so that pending writes can land. Every test starts with empty
 * storage.
 */
import { createPinia } from 'pinia'
import { beforeEach, describe, expect, it } from 'vitest'
import { nextTick } from 'vue'
import { useChatSelectionStore } from './chat-selection'

beforeEach(() => {
  localStorage.clear()
  sessionStorage.clear()
})

const openWindow = () => useChatSelectionStore(createPinia())
const reload = async () => {
  await nextTick()
  return openWindow()
}
/** Another window shares the local storage only. */
async function openAnotherWindow() {
  await nextTick()
  // Emptied after the tick, since a write still pending could otherwise fill it again.
  sessionStorage.clear()
  return openWindow()
}

it('comes back after a reload, and starts another window on the bot alone', async () => {
  Object.assign(openWindow(), { currentBotId: 'bot', sessionId: 'session' })
  const reloaded = await reload()
  expect([reloaded.currentBotId, reloaded.sessionId]).toEqual(['bot', 'session'])

  const second = await openAnotherWindow()
  expect([second.currentBotId, second.sessionId]).toEqual(['bot', null])
  second.sessionId = 'other'
  await nextTick()
  expect(reloaded.sessionId).toBe('session')
})

it('reads blank ids as none', () => {
  sessionStorage.setItem('chat-bot-id', '  ')
  sessionStorage.setItem('chat-session-id', ' s ')
  const window = openWindow()
  expect([window.currentBotId, window.sessionId]).toEqual([null, 's'])
})

describe('the last bot of each person', () => {
  it('opens again unless the window has a bot', () => {
    const window = openWindow()
    window.rememberBot(' elena ', ' atlas ')
    window.restoreBot('piet')
    expect(window.currentBotId).toBeNull()
    window.restoreBot('elena')
    expect(window.currentBotId).toBe('atlas')
    // This changes Elena's last bot, but the window already has one, so `restoreBot` leaves it at
    // "atlas".
    window.rememberBot('elena', 'mira')
    window.restoreBot('elena')
    expect(window.currentBotId).toBe('atlas')
  })

  it('is kept for the ten who were here last', () => {
    const window = openWindow()
    // Eleven people compete for ten places, so "user 0", the oldest entry, drops out. The second
    // choice of "user 5" moves that entry to the front without adding one.
    for (let person = 0; person <= 10; person++) window.rememberBot(`user ${person}`, 'atlas')
    window.rememberBot('user 5', 'mira')
    window.restoreBot('user 0')
    expect(window.currentBotId).toBeNull()
    window.restoreBot('user 5')
    expect(window.currentBotId).toBe('mira')
    expect(JSON.parse(localStorage.getItem('tavro:chat:last-bots')!)).toHaveLength(10)

    // With the storage emptied, a write by either call below would show. The first repeats the
    // newest entry and the second has a blank bot, so both return early.
    localStorage.clear()
    window.rememberBot('user 5', 'mira')
    window.rememberBot('user 5', ' ')
    expect(localStorage).toHaveLength(0)
  })

  // An object in place of a list, text that isn't JSON and entries of the wrong shape all read as
  // an empty list, which the next choice then overwrites.
  it.each(['{"userId":"elena"}', 'no json', '[1, {"userId": "elena"}]'])('survives a stored %s', (stored) => {
    localStorage.setItem('tavro:chat:last-bots', stored)
    const window = openWindow()
    window.restoreBot('elena')
    expect(window.currentBotId).toBeNull()
    window.rememberBot('elena', 'atlas')
    expect(JSON.parse(localStorage.getItem('tavro:chat:last-bots')!)).toEqual([
      { userId: 'elena', botId: 'atlas' },
    ])
  })
})
