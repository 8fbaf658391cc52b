/*
 * Checks the small helpers for session order, session kinds, command output and chat titles. Most
 * tests are tables of raw input and expected result, including blank and missing fields. The two
 * list helpers are also checked for what they do to their arguments: one must leave its input
 * alone, the other must change it in place.
 */
import { describe, expect, it } from 'vitest'
import {
  isAgentRuntimeType,
  isReadOnlySession,
  latestOutputLine,
  normalizedRuntimeType,
  normalizedSessionMode,
  provisionalSessionTitle,
  sortByRecency,
  stripMarkdownForTitle,
  upsertById,
} from './chat-list.utils'
import type { SessionSummary } from './chat/types'

const session = (fields: Partial<SessionSummary> = {}): SessionSummary => ({ id: 's', ...fields })

it('sorts the newest first and leaves equals as they are', () => {
  const sessions = [
    session({ id: 'never' }),
    session({ id: 'late', updated_at: '2024-05-06T23:00:00Z' }),
    session({ id: 'created', created_at: '2024-05-07T08:00:00Z' }),
    session({ id: 'changed', created_at: '2024-01-01T00:00:00Z', updated_at: '2024-05-07T08:00:00Z' }),
  ]
  // "created" and "changed" both count as 08:00 on 7 May, one by its creation and one by its
  // update, so they tie and keep their order. A session without dates comes last.
  expect(sortByRecency(sessions).map(({ id }) => id)).toEqual(['created', 'changed', 'late', 'never'])
  expect(sessions[0]?.id).toBe('never')
})

it('keeps items in the order of their ids, and each the same object', () => {
  const items: { id: number; text?: string; note?: string }[] = [{ id: 1 }, { id: 2, text: 'a' }, { id: 4 }]
  // Kept so that `toBe` below can tell an update in place from a replacement.
  const known = items[1]
  upsertById(items, { id: 3 })
  expect(upsertById(items, { id: 2, note: 'b' })).toBe(items)
  expect(items).toEqual([{ id: 1 }, { id: 2, note: 'b' }, { id: 3 }, { id: 4 }])
  expect(items[1]).toBe(known)
  // The update to item 2 carries no text, so the old one has to go. Merely assigning the new
  // fields would leave "a" behind.
  expect(known).not.toHaveProperty('text')
})

describe('what kind of session it is', () => {
  // With `type` alone, "acp_agent" means the chat mode on an agent runtime. The two specific
  // fields outrank it once they are filled.
  it.each([
    [{}, 'chat', 'model'],
    [{ type: 'acp_agent' }, 'chat', 'acp_agent'],
    [{ type: 'schedule' }, 'schedule', 'model'],
    [{ type: 'chat', session_mode: ' discuss ', runtime_type: ' codex ' }, 'discuss', 'codex'],
  ])('%j', (fields, mode, runtime) => {
    expect(normalizedSessionMode(session(fields))).toBe(mode)
    expect(normalizedRuntimeType(session(fields))).toBe(runtime)
  })

  it('runs on an agent', () => {
    const runtimes = ['acp_agent', 'codex', 'claude-code', 'grok-build', 'model', '']
    expect(runtimes.filter(isAgentRuntimeType)).toEqual(runtimes.slice(0, 4))
  })

  it.each([
    [{}, false],
    [{ channel_type: ' Local ' }, false],
    [{ channel_type: 'telegram' }, true],
    [{ type: 'schedule', channel_type: 'local' }, true],
  ])('%j can only be read: %s', (fields, isReadOnly) => {
    expect(isReadOnlySession(session(fields))).toBe(isReadOnly)
  })
})

// A carriage return starts a fresh text as well, so "loading 90%" replaces "loading 10%". The
// trailing one is trimmed first, or the result would be empty.
it.each([
  ['first\nsecond\n\n  ', 'second'],
  ['done\nloading 10%\rloading 90%\r', 'loading 90%'],
  ['one\r\n two \r\n', 'two'],
  [' \n\r\n', ''],
  [undefined, ''],
])('the latest line of %j', (tail, line) => {
  expect(latestOutputLine(tail)).toBe(line)
})

describe('titles', () => {
  // The image has to be handled before the link, or its exclamation mark would remain. Single
  // underscores survive, as in snake_case.
  it.each([
    ['## **Berths**', 'Berths'],
    ['```ts\nlet a = 1\n```', ' '],
    ['run `npm test`, see [the log](http://x) and ![a map](m.png)', 'run npm test, see the log and a map'],
    ['> quoted\n- point\n2. step', 'quoted\npoint\nstep'],
    ['~~old~~ __new__ *now* snake_case 3-4', 'old new now snake_case 3-4'],
    ['a|b', 'a b'],
  ])('%j without its marks', (text, plain) => {
    expect(stripMarkdownForTitle(text)).toBe(plain)
  })

  // The log in the third row is longer than the 2000 characters that are searched, so the fence
  // must be removed before the cut or the question would be lost. The last row counts characters
  // and not UTF-16 units: 50 whole ships remain, though each takes two units.
  it.each([
    ['\n**Plan** the   week\nfor Juno', 'Plan the week'],
    ['```\ncode\n```', ''],
    [`\`\`\`\n${'log\n'.repeat(1000)}\`\`\`\nWhat is this?`, 'What is this?'],
    ['⚓'.repeat(50), '⚓'.repeat(50)],
    ['🚢'.repeat(60), `${'🚢'.repeat(50)}…`],
  ])('%j becomes a title', (text, title) => {
    expect(provisionalSessionTitle(text)).toBe(title)
  })
})
