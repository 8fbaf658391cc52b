/*
 * Checks the merge rules on small handmade turns: how live turns are marked, matched with those on
 * screen, admitted and placed, and how errors are added or completed. Turns and lists are often
 * changed in place, so several cases inspect the objects they passed in, not a returned value. The
 * builders supply neutral defaults, and each case names the fields its rule depends on.
 */
import { describe, expect, it } from 'vitest'
import { text } from '../chat.fixtures'
import {
  admissibleRuntimeTurns,
  appendRuntimeErrors,
  fillErrorBlockDetails,
  insertRuntimeTurns,
  isSameError,
  markRuntimeTurn,
  reconcileRuntimeTurns,
  restoreTerminalRuntimeErrors,
} from './runtime-transcript-merge'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ChatUserTurn,
  ErrorBlock,
  ErrorDetails,
  RuntimeTranscript,
  UIMessage,
} from '../types'

/**
 * Without `settled`, `turnId` or `turnPosition`, a turn counts as live and unplaced unless a case
 * says otherwise.
 */
const user = (id: string, fields: Partial<ChatUserTurn> = {}): ChatUserTurn => ({
  id,
  role: 'user',
  text: id,
  attachments: [],
  timestamp: '',
  streaming: false,
  isSelf: true,
  ...fields,
})

const reply = (id: string, fields: Partial<ChatAssistantTurn> = {}): ChatAssistantTurn => ({
  id,
  role: 'assistant',
  messages: [],
  timestamp: '',
  streaming: false,
  ...fields,
})

const error = (id: number, fields: ErrorDetails = {}): ErrorBlock => ({ id, type: 'error', ...fields })

const run = (fields: Partial<RuntimeTranscript> = {}): RuntimeTranscript => ({
  runId: 'run',
  turnId: 'turn',
  invocationId: '',
  continuation: false,
  steerTurnIds: [],
  status: 'running',
  operation: null,
  turns: [],
  streaming: true,
  ...fields,
})

const keys = (turns: readonly ChatMessage[]) => turns.map(({ id }) => id).join(' ')

describe('a turn of a run', () => {
  // The steer appears twice because two lookups need it: `steerTurnIds` identifies the user's
  // turn, and the user entry in `turns` identifies a reply written after it.
  const steered = run({
    turnPosition: 3,
    steerTurnIds: ['steer'],
    turns: [{ id: 'x', role: 'user', turn_id: 'steer' }],
  })

  it.each<[string, ChatMessage, boolean, Partial<ChatMessage>]>([
    ['that asked for it takes its turn id', user('a', { turnId: 'own' }), true, { turnId: 'turn' }],
    ['that answers takes its turn id', reply('a', { turnId: 'own' }), false, { turnId: 'turn' }],
    ['takes its position when it has none', reply('a'), false, { turnPosition: 3 }],
    ['keeps a position of its own', reply('a', { turnPosition: 2 }), false, { turnPosition: 2 }],
    [
      'that was put into it keeps its own turn, also when no other input is there',
      user('a', { turnId: 'steer' }),
      true,
      { turnId: 'steer', runtimeSteer: true },
    ],
    [
      'that follows what was put into it stays with that',
      reply('a', { turnId: 'steer' }),
      false,
      { turnId: 'steer' },
    ],
  ])('%s', (_, turn, isFirst, expected) => {
    // `own` is no steer, so a turn that opens the run trades it for `turn`. The steer keeps its id
    // even with `isFirst` true, and position 3 only fills a gap: a reply at 2 stays there.
    expect(markRuntimeTurn(turn, steered, isFirst)).toMatchObject({ ...expected, runtimeRunId: 'run' })
  })
})

describe('a run meets turns that are on screen', () => {
  // A function, since reconciling changes the shown turn in place and each case needs an untouched
  // one.
  const shown = () => reply('shown', { turnId: 'turn', turnPosition: 4, settled: true, messages: [text(0)] })
  const answer = (...messages: ChatAssistantTurn['messages']) => reply('live', { turnId: 'turn', messages })

  it('and they take its news over, with their keys and places', () => {
    const existing = shown()
    const [resolved] = reconcileRuntimeTurns([existing], [answer(text(0, 'new'))], run())
    // The shown object itself must come back, now unsettled because it carries live content; its
    // id and position 4 survive the takeover.
    expect(resolved).toBe(existing)
    expect(existing).toMatchObject({
      id: 'shown',
      turnPosition: 4,
      settled: false,
      messages: [text(0, 'new')],
    })
  })

  it.each<[string, Partial<RuntimeTranscript>, string]>([
    ['a completed run adds nothing to its stored reply', { status: 'completed' }, 'text 0'],
    ['unless it replaces that', { status: 'completed', operation: {} }, 'new'],
    ['a stopped run may know more than the history', { status: 'aborted' }, 'new'],
  ])('%s', (_, slice, expected) => {
    const existing = shown()
    // A completed run yields to a stored reply that has messages. An operation, even an empty
    // object, lifts that rule, and an aborted run isn't covered by it.
    reconcileRuntimeTurns([existing], [answer(text(0, 'new'))], run(slice))
    expect(existing.messages).toEqual([text(0, expected)])
  })

  it('and a stored input stays settled once the run is over', () => {
    const stored = user('stored', { turnId: 'turn', settled: true })
    // For a user's turn any ended status lets the stored copy hold, while a stored reply holds
    // only against a completed run.
    reconcileRuntimeTurns([stored], [user('live', { turnId: 'turn' })], run({ status: 'aborted' }))
    expect(stored).toMatchObject({ settled: true, text: 'stored' })
  })

  it('and a failure without a word keeps what was written', () => {
    const existing = shown()
    const failure = answer(error(0, { code: 'gone' }))
    reconcileRuntimeTurns([existing], [failure], run({ status: 'errored' }))
    // The failure brings no output, so its error is appended to the written text. Its id changes
    // from 0 to 1, since 0 is taken by the text.
    expect(existing.messages).toEqual([text(0), error(1, { code: 'gone' })])
  })

  it('and inputs that the run does not carry stay in front, in their order', () => {
    const existing = [user('first'), user('second'), shown()]
    expect(keys(reconcileRuntimeTurns(existing, [answer()], run()))).toBe('first second shown')
  })

  it('and the reply stays when the run carries none', () => {
    const input = user('live', { turnId: 'turn' })
    expect(keys(reconcileRuntimeTurns([shown()], [input], run()))).toBe('live shown')
  })
})

it.each([
  ['an ended run brings no older turn back', 'completed', 3, ''],
  ['an ended run adds what is newer', 'completed', 11, 'turn'],
  ['a live run shows all of its turns', 'running', 3, 'turn'],
])('%s', (_, status, turnPosition, expected) => {
  const shown = [user('settled', { settled: true, turnPosition: 10 }), user('live', { turnPosition: 20 })]
  const turn = user('turn', { turnId: 'other', turnPosition })
  // The newest settled position is 10; the live turn at 20 doesn't count. An ended run therefore
  // loses its turn at 3 and keeps the one at 11, while a running one skips the comparison.
  expect(keys(admissibleRuntimeTurns(shown, run({ status }), [turn]))).toBe(expected)
})

it('a run that was stopped before its first word brings no message back that is gone', () => {
  const message = user('turn', { turnId: 'turn', turnPosition: 11 })
  const known = [user('settled', { settled: true, turnPosition: 10 })]
  const asked = { role: 'user' as const, text: 'Hi' }
  const admitted = (messages: UIMessage[], shown: ChatMessage[] = known) => {
    const slice = run({ status: 'aborted', turns: [asked, { role: 'assistant', messages }] as never })
    return keys(admissibleRuntimeTurns(shown, slice, [message]))
  }
  // Position 11 is newer than the settled 10, yet an aborted run without output doesn't bring the
  // message back. Any output admits it by position, and a message still on screen stays in any
  // case.
  expect([admitted([]), admitted([text(0)]), admitted([], [...known, message])]).toEqual(['', 'turn', 'turn'])
})

it.each<[string, ChatMessage[], string]>([
  ['by position', [user('4', { turnPosition: 4 }), user('5', { turnPosition: 5 })], '1 2 3 4 5 6 new'],
  ['before what has no position yet', [user('7', { turnPosition: 7 })], '1 2 3 6 7 new'],
  ['at the fallback without a position', [user('a'), user('b')], '1 a b 2 3 6 new'],
  ['at the end when it was just put into the run', [user('s', { turnId: 'queue-steer:s' })], '1 2 3 6 new s'],
])('turns are inserted %s', (_, turns, expected) => {
  const shown: ChatMessage[] = [1, 2, 3, 6].map((position) => user(`${position}`, { turnPosition: position }))
  shown.push(user('new'))
  // The cursor moves behind each inserted turn. With fallback 1, `a` lands at index 1 and `b` at
  // 2; without the cursor `b` would come before `a`. A turn without a position counts as
  // infinitely late, so 7 goes before `new`.
  insertRuntimeTurns(shown, turns, 1)
  expect(keys(shown)).toBe(expected)
})

it.each<[ErrorDetails, ErrorDetails, boolean]>([
  [{ code: 'a', request_id: '1' }, { code: 'a', request_id: '2' }, false],
  [{ code: 'a', request_id: '1' }, { code: 'b', request_id: '1' }, true],
  [{ code: 'a', trace_id: '1' }, { code: 'a', trace_id: '2' }, false],
  [{ code: 'a', request_id: '1' }, { code: 'a' }, true],
  [{ content: 'no' }, { content: 'no' }, true],
  [{ code: 'a', content: 'no' }, { content: 'no' }, false],
])('%j and %j are the same error: %s', (one, other, expected) => {
  // The first identifier that both sides have decides: request id, then trace id. Only without
  // such a pair does the code count, and the text only when neither has a code.
  expect(isSameError(one, other)).toBe(expected)
})

it('restores the errors of a lost run once, and none of a completed one', () => {
  const shown = [reply('a', { turnId: 'turn', messages: [text(3)] })]
  const turns = [
    { id: 'x', role: 'assistant' as const, turn_id: 'turn', messages: [error(0, { code: 'lost' })] },
  ]
  restoreTerminalRuntimeErrors(shown, run({ status: 'completed', turns }))
  expect(shown[0]!.messages).toEqual([text(3)])
  for (let refresh = 0; refresh < 2; refresh++) {
    restoreTerminalRuntimeErrors(shown, run({ status: 'lost', turns }))
    // The restored error gets id 4, one above the highest id in the reply. On the second pass its
    // code is already there, so nothing is added.
    expect(shown[0]!.messages).toEqual([text(3), error(4, { code: 'lost' })])
  }
})

it('an error that is there already costs no new list', () => {
  const blocks = [error(0, { code: 'lost' })]
  // Identity tells the caller that nothing changed. The ids 0 and 5 play no part in the
  // comparison; the equal codes decide.
  expect(appendRuntimeErrors(blocks, [error(5, { code: 'lost' })])).toBe(blocks)
})

it.each<[string, ErrorDetails, ErrorDetails, ErrorDetails]>([
  ['another error', { code: 'a' }, { code: 'b', content: 'text', request_id: '1' }, { code: 'a' }],
  ['the ids', { code: 'a' }, { code: 'a', request_id: '1' }, { code: 'a', request_id: '1' }],
  [
    'no ids when it has one',
    { code: 'a', trace_id: '2' },
    { code: 'a', request_id: '1', trace_id: '1' },
    { code: 'a', trace_id: '2' },
  ],
  [
    'arguments with their text',
    { code: 'a', content: 'old' },
    { code: 'a', args: { n: '1' }, content: 'new' },
    { code: 'a', args: { n: '1' }, content: 'new' },
  ],
  [
    'a text when it has none',
    { code: 'a', args: {} },
    { code: 'a', args: { n: '1' }, content: 'new' },
    { code: 'a', args: {}, content: 'new' },
  ],
])('an error learns from %s', (_, known, source, expected) => {
  // Ids are taken over only when the block has neither, so ids of two reports never mix. Missing
  // arguments bring their text along, replacing `old`; an empty `args` object counts as present,
  // so there only the missing text is filled in.
  expect(fillErrorBlockDetails(error(0, known), source)).toEqual(error(0, expected))
})
