/*
 * Checks which remembered input a composer gets back when a send never started a run. A new store
 * over a new device window is built before each test, so no text carries over. `remember` files a
 * failure under the composer `bot:tab` with no session unless a test overrides that, and `textFor`
 * looks it up by target and scope.
 */
import { Device } from '@dev/virtual-world/device'
import { beforeEach, expect, it } from 'vitest'
import { ref } from 'vue'
import {
  createStartupSendFailures,
  type StartupSendFailure,
  type StartupSendFailures,
} from './startup-send-failures'
import { createUnsentInputs } from './unsent-inputs'
import type { ChatViewTargetInput } from '../types'

const focusedViewId = ref('tab')
let failures: StartupSendFailures

beforeEach(() => {
  failures = createStartupSendFailures({
    currentBotId: ref('bot'),
    focusedViewId,
    unsentInputs: createUnsentInputs(new Device().openWindow().device),
    isWriterOpen: () => true,
    unansweredMessage: () => 'unanswered',
    // The target is spread last, so a test's own bot or session wins; a null session is compared
    // as an empty string.
    normalizeTarget: (target) => ({ botId: 'bot', viewId: focusedViewId.value, sessionId: null, ...target }),
  })
})

const remember = (restoreInput: string, fields: Partial<StartupSendFailure> = {}) =>
  failures.remember({
    botId: 'bot',
    sessionId: '',
    composerScope: 'bot:tab',
    error: 'failed',
    restoreInput,
    ...fields,
  })
const textFor = (target: ChatViewTargetInput, scope?: string) =>
  failures.failureFor(target, scope)?.restoreInput

it('gives a composer its text back, wherever its tab has gone', () => {
  remember('hello', { sessionId: 'old' })
  expect(textFor({ sessionId: 'new' }, 'bot:tab')).toBe('hello')
  // Without a scope, only failures that belong to no composer are considered, so a matching
  // session is not enough.
  expect(textFor({ sessionId: 'old' })).toBeUndefined()
  expect(textFor({}, 'bot:other')).toBeUndefined()
  expect(textFor({ botId: 'other' }, 'bot:tab')).toBeUndefined()
  expect(failures.activeFailure.value?.restoreInput).toBe('hello')
})

it('finds the text of a session that no composer claims', () => {
  // The blank scope is trimmed to an empty one, which leaves the text to be found by its session.
  remember('hello', { sessionId: 'session', composerScope: ' ' })
  expect(textFor({ sessionId: 'session' }, 'bot:tab')).toBe('hello')
  expect(textFor({ sessionId: 'other' }, 'bot:tab')).toBeUndefined()
  expect(textFor({})).toBeUndefined()
})

it('loses none of several texts of one composer', () => {
  remember('one', { sessionId: 'a' })
  remember('two', { sessionId: 'a' })
  remember('elsewhere', { sessionId: 'b' })
  const restored: (string | undefined)[] = []
  for (let times = 0; times < 3; times++) {
    const failure = failures.failureFor({ sessionId: 'a' }, 'bot:tab')
    restored.unshift(failure?.restoreInput)
    failures.clear(failure?.id)
  }
  // The lookups gave `two`, `one`, then `elsewhere`: the newest of session `a` first, another
  // session's text only when `a` has none left. `unshift` reverses that.
  expect(restored).toEqual(['elsewhere', 'one', 'two'])
  expect(failures.activeFailure.value).toBeUndefined()
})

it('keeps what was sent, whatever becomes of the lists it came in', () => {
  const restoreAttachments = [{ type: 'file' as const, base64: 'data:', mime: 'text/plain', name: 'a.txt' }]
  const restoreRequestedSkills = [{ name: 'tides' }]
  remember('', { restoreAttachments, restoreRequestedSkills })
  // Renaming the object shows that the attachments themselves are copied, not just their array.
  restoreAttachments[0]!.name = 'b.txt'
  restoreRequestedSkills.pop()
  failures.clear('unknown')
  expect(failures.failureFor({}, 'bot:tab')).toMatchObject({
    restoreAttachments: [{ name: 'a.txt' }],
    restoreRequestedSkills: [{ name: 'tides' }],
  })
  failures.clear()
  expect(failures.failureFor({}, 'bot:tab')).toBeUndefined()
})
