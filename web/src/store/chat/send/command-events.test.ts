/*
 * Pins down where a command outcome is filed, which selection shows it and when it disappears. The
 * registry reads the selected bot and session through two refs; tests change the session ref and
 * read back through `titleOf`, which gives a result's title or an error's code. Both the registry
 * and the session are renewed before each test, so nothing stored leaks from one into the next.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { computed, ref } from 'vue'
import { type CommandEventRegistry, createCommandEventRegistry } from './command-events'
import type { CommandEvent, CommandScope } from '../types'

const currentBotId = ref<string | null>('bot')
const sessionId = ref<string | null>(null)
let events: CommandEventRegistry

beforeEach(() => {
  sessionId.value = null
  events = createCommandEventRegistry({ currentBotId, sessionId })
})

const result = (title: string, fields: Partial<CommandEvent> = {}): CommandEvent =>
  ({ type: 'command_result', result: { kind: 'help', title }, ...fields }) as CommandEvent
const titleOf = (scope?: CommandScope) => {
  const event = events.commandEventForScope(scope)
  return event?.type === 'command_result' ? event.result?.title : event?.code
}
const session = { botId: 'bot', sessionId: 'a' }
const composer = { botId: 'bot', composerScope: 'bot:tab' }

// A session key needs both ids: an empty session or a missing bot falls back to the composer key,
// where a missing composer scope becomes `chat`.
it.each<[CommandScope, string]>([
  [{ botId: 'bot', sessionId: 'a', composerScope: 'bot:tab' }, 'session:bot:a'],
  [{ botId: 'bot', sessionId: '' }, 'composer:bot:chat'],
  [{ sessionId: 'a' }, 'composer::chat'],
  [composer, 'composer:bot:bot:tab'],
])('keeps the outcome of %j in its place', (scope, key) => {
  expect(events.commandEventKey(scope)).toBe(key)
})

describe('an outcome', () => {
  it('shows where it says it belongs, rather than where it was awaited', () => {
    // The event and the scope disagree here: the event's session `a` beats the scope's `b`, while
    // the scope's bot beats the event's `other`, which gives the key `session:bot:a`.
    events.rememberCommandEvent(result('own', { session_id: 'a', bot_id: 'other' }), {
      ...composer,
      sessionId: 'b',
    })
    expect([titleOf(session), titleOf({ ...session, sessionId: 'b' })]).toEqual(['own', undefined])
    expect(events.commandEventForScope(session)).toMatchObject({ bot_id: 'bot', composer_scope: 'bot:tab' })
  })

  it('follows the selection, and goes when it is dismissed', () => {
    const shown = computed(() => titleOf())
    events.rememberCommandEvent(result('draft'), events.currentCommandScope())
    events.rememberCommandEvent(result('session'), session)
    expect(shown.value).toBe('draft')
    sessionId.value = 'a'
    expect(shown.value).toBe('session')
    events.clearCommandEvent()
    expect(shown.value).toBeUndefined()
    // The dismissal took away just the session's outcome, so `draft` is still filed under the
    // composer until the reset.
    sessionId.value = null
    events.resetCommandEvents()
    expect(shown.value).toBeUndefined()
  })

  it('moves back to the composer that it came from', () => {
    expect(events.rescopeSessionCommandEventToComposer('bot', 'a')).toBe('')
    events.rememberCommandEvent(result('moved', { composer_scope: 'bot:tab' }), session)
    expect(events.rescopeSessionCommandEventToComposer('bot', 'a')).toBe('bot:tab')
    expect([titleOf(session), titleOf(composer)]).toEqual([undefined, 'moved'])
  })

  it('carries the ids of the failure', () => {
    events.showCommandError('slash.skill_not_found', 'text', composer, { request_id: 'r', trace_id: 't' })
    const ids = { request_id: 'r', trace_id: 't' }
    expect(events.commandEventForScope(composer)).toMatchObject({ terminal: true, message: 'text', ...ids })
    expect(titleOf(composer)).toBe('slash.skill_not_found')
  })
})

describe('a provisional outcome', () => {
  it('is replaced by the final one, or goes without one', () => {
    const finish = events.beginCommandEvent(result('loading'), composer)
    expect(titleOf(composer)).toBe('loading')
    finish(result('done'))
    expect(titleOf(composer)).toBe('done')
    // The final result kept the invocation id of the provisional one, so the same function can
    // still remove it.
    finish()
    expect(titleOf(composer)).toBeUndefined()
  })

  it('leaves alone what took its place', () => {
    const [first, second] = ['one', 'two'].map((title) => events.beginCommandEvent(result(title), composer))
    first?.(result('late'))
    expect(titleOf(composer)).toBe('two')
    // With the place empty there is no id left to match, so the second answer is dropped too.
    events.clearCommandEvent(composer)
    second?.(result('dismissed'))
    expect(titleOf(composer)).toBeUndefined()
  })
})
