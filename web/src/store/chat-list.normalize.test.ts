/*
 * Pins down how chat turns are ordered and how their loosely formed fields are brought to a plain
 * form. Most cases are tables that feed raw input to one function and compare the result. Turns
 * come from a small builder that casts partial objects, so a test names only the fields its rule
 * reads. The clock is faked only around the block on times, where unreadable input falls back to
 * the current moment.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  isRuntimeContinuationUserTurn,
  isRuntimeSteerUserTurn,
  normalizeForwardRef,
  normalizeReplyRef,
  normalizeRequestedSkills,
  normalizeTimestamp,
  resolveIsSelf,
  skillActivationTextFromRaw,
  sortChatMessages,
} from './chat-list.normalize'
import { nextId } from './chat/ids'
import type { ChatMessage } from './chat/types'

const turn = (id: string, fields: object = {}) =>
  ({ id, role: 'user', timestamp: '', streaming: false, ...fields }) as ChatMessage

describe('the order of the transcript', () => {
  // In the second case the clocks run backwards, from 2029 for the user turn to 2027 for the
  // system one, so only the role can give this order. In the third, 01:00 at +02:00 is 23:00 UTC
  // on 1 January, an hour before the bare date, which is read as midnight UTC.
  it.each<[string, ChatMessage[]]>([
    [
      'by position, and what has none comes last',
      [turn('a', { turnPosition: 1 }), turn('b', { turnPosition: 2 }), turn('c', { timestamp: '2001' })],
    ],
    [
      'input, reply and events of one exchange, whatever their clocks say',
      (['user', 'assistant', 'system'] as const).map((role, index) =>
        turn(role, { role, turnId: 'turn', turnPosition: 1, timestamp: `202${9 - index}` }),
      ),
    ],
    [
      'by time where nothing else decides',
      [turn('z', { timestamp: '2024-01-02T01:00:00+02:00' }), turn('a', { timestamp: '2024-01-02' })],
    ],
    ['by id when there is no time to go by', [turn('a', { timestamp: 'soon' }), turn('b'), turn('C')]],
  ])('%s', (_, turns) => {
    // The input is the expected order reversed. The sort is stable, so a comparison that found
    // only ties would fail here.
    expect(sortChatMessages(turns.toReversed())).toEqual(turns)
  })
})

describe('times', () => {
  beforeEach(() => vi.useFakeTimers({ now: Date.UTC(2025, 0, 1) }))
  afterEach(() => vi.useRealTimers())

  it.each([
    [' 2024-01-02T03:04:05+02:00 ', '2024-01-02T01:04:05.000Z'],
    ['soon', '2025-01-01T00:00:00.000Z'],
    ['', '2025-01-01T00:00:00.000Z'],
    [undefined, '2025-01-01T00:00:00.000Z'],
  ])('%j is %s', (text, expected) => {
    expect(normalizeTimestamp(text)).toBe(expected)
  })

  it('do not run out of ids within a millisecond', () => {
    // The faked clock stands still, so the time alone could not tell these ids apart.
    const ids = Array.from({ length: 1000 }, nextId)
    expect(new Set(ids).size).toBe(1000)
  })
})

it.each([
  [{}, true],
  [{ platform: ' Local ' }, true],
  [{ sender_user_id: 'me' }, true],
  [{ sender_user_id: 'you' }, false],
  [{ platform: 'telegram' }, false],
  [{ platform: 'telegram', sender_user_id: ' me ' }, true],
  [{ platform: 'telegram', sender_user_id: 'you' }, false],
])('a turn from %j is my own: %s', (from, expected) => {
  expect(resolveIsSelf(from, 'me')).toBe(expected)
})

// Both ids are empty and would compare as equal, so a match must also demand a sender.
it('nobody who is signed out wrote the turn of a sender without a name', () => {
  expect(resolveIsSelf({ platform: 'telegram', sender_user_id: '' }, '')).toBe(false)
})

describe('references to other messages', () => {
  it('say nothing when all of their fields are empty', () => {
    expect(normalizeReplyRef({ sender: ' ', attachments: [] })).toBeUndefined()
    expect(normalizeForwardRef({ date: 0 })).toBeUndefined()
  })

  it('keep what can be read', () => {
    expect(normalizeReplyRef({ sender: ' Ann ', attachments: [{ name: 'a.png' }] })).toEqual({
      message_id: '',
      sender: 'Ann',
      preview: '',
      attachments: [{ name: 'a.png' }],
    })
    // The cast gets a string past the type. `toHaveProperty` also catches a key that is present
    // but undefined.
    const forward = normalizeForwardRef({ sender: 'Ann', date: 'yesterday' as never })
    expect(forward).toMatchObject({ sender: 'Ann' })
    expect(forward).not.toHaveProperty('date')
  })
})

it.each([
  [' plain ', 'plain'],
  ['/weather@helper  for   tomorrow', 'for tomorrow'],
  ['/weather', ''],
  ['/other for tomorrow', ''],
  ['The user activated the following skill for this turn without an additional prompt: weather', ''],
])('of an activated skill, %j shows %j', (raw, expected) => {
  expect(skillActivationTextFromRaw(raw, { skills: [{ name: ' weather ' }] })).toBe(expected)
})

it('a command that activated nothing is an ordinary text', () => {
  expect(skillActivationTextFromRaw(' /weather today ')).toBe('/weather today')
})

it('asks for each skill once', () => {
  // The blank name is skipped and the second entry is dropped along with its state, since the
  // first of a name wins even when its own state is blank.
  const skills = [{ name: ' weather ', state: ' ' }, { name: ' ' }, { name: 'weather', state: 'on' }]
  expect(normalizeRequestedSkills(skills)).toEqual([{ name: 'weather' }])
  expect(normalizeRequestedSkills(null)).toEqual([])
})

it('knows a steer by its mark, not by its turn id', () => {
  const steer = turn('a', { turnId: 'queue-steer:item' })
  expect(isRuntimeSteerUserTurn(steer)).toBe(false)
  expect(isRuntimeSteerUserTurn({ ...steer, runtimeSteer: true } as ChatMessage)).toBe(true)

  // Has everything a continuation needs, so the steer mark added below is the only thing that can
  // turn the answer.
  const continuation = turn('b', { turnId: 'turn', runtimeRunId: 'run', runtimeContinuation: true })
  expect(isRuntimeContinuationUserTurn(continuation)).toBe(true)
  expect(isRuntimeContinuationUserTurn({ ...continuation, runtimeSteer: true } as ChatMessage)).toBe(false)
})
