/*
 * Feeds raw socket data to readServerFrame and compares what comes back: undefined for data that
 * is no known frame, a cleaned frame, or a runtime_dropped that names the session. The cases go
 * from single frames of requests to snapshots and deltas of a run, where a bad entry costs a
 * snapshot only that entry but costs a delta the whole frame.
 */
import { describe, expect, it } from 'vitest'
import { delta, runView, snapshot, steer, text, tool, userTurn, written } from '../chat.fixtures'
import type { RuntimeDelta } from '../types'
import { MAX_FRAME_LENGTH, readServerFrame } from './server-frames'

/**
 * Going through JSON also removes keys whose value is undefined, so a case with `snapshot:
 * undefined` arrives without that key.
 */
const read = (frame: unknown) => readServerFrame(JSON.stringify(frame))

// A run frame with a blank session id ends up here too, because a runtime_dropped would have no
// session to name. The overlong text is valid JSON of a known type, so only the length check can
// drop it.
describe('what is no frame', () => {
  it.each<[string, unknown]>([
    ['binary', new Uint8Array(4).buffer],
    ['broken JSON', '{"type":'],
    ['null', 'null'],
    ['a list', '[]'],
    ['an unknown type', '{"type":"run_started"}'],
    ['no type', '{"session_id":"session"}'],
    ['a run of no session', JSON.stringify({ ...snapshot(1), session_id: ' ' })],
    ['a text too long to read', `{"type":"error","code":"${'x'.repeat(MAX_FRAME_LENGTH)}"}`],
  ])('is dropped: %s', (_, data) => {
    expect(readServerFrame(data)).toBeUndefined()
  })
})

it('reads the frames of requests, and takes a field of the wrong kind for missing', () => {
  // The type is trimmed before it is looked up. The number 7 is no text and '1' is no number, so
  // both fields go, while the unknown `extra` passes through.
  const frame = { type: ' run_accepted ', invocation_id: 'a', run_id: 7, turn_position: '1', extra: true }
  expect(read(frame)).toEqual({ type: 'run_accepted', invocation_id: 'a', extra: true })
})

it('trims ids, so that nobody behind it has to', () => {
  const answer = { type: 'run_accepted', invocation_id: ' call ', run_id: ' run ', session_id: ' a ' }
  expect(read(answer)).toEqual({
    type: 'run_accepted',
    invocation_id: 'call',
    run_id: 'run',
    session_id: 'a',
  })
  // Builds the same run with or without blanks around its ids. The `run_id` inside the tool's
  // input keeps its blanks in both, since only the block's own fields are trimmed.
  const run = (blank: string) => {
    const [call, turn, item] = ['call', 'turn', 'item'].map((id) => blank + id + blank)
    return runView({
      run_id: `${blank}run${blank}`,
      invocation_id: call,
      turn_id: turn,
      messages: [tool(1, { tool_call_id: call, input: { run_id: ' as it is ' } })],
      user_turns: [userTurn(turn!)].map((each) => ({ ...each, text: 'Hi' })),
      steer_turns: [{ ...steer('item'), item_id: item! }],
      operation: { replace_from_message_id: item },
      resume_turn: { turn_id: turn, messages: [] },
    })
  }
  expect(read(snapshot(1, run(' '), { session_id: ' session ' }))).toEqual(snapshot(1, run('')))
  // The patch and the removals take different paths: one is a record with id fields, the other a
  // list of bare strings.
  const change = (id: string): RuntimeDelta => ({ run: { run_id: id }, steer_turn_removals: [id] })
  expect(read(delta(2, change(' a ')))).toEqual(delta(2, change('a')))
})

describe('a followed run', () => {
  const change = {
    run: { run_id: 'run', status: 'running' },
    user_turn_upserts: [userTurn('turn')],
    steer_turn_upserts: [steer('item')],
    steer_turn_removals: ['old'],
    progress_appends: [{ id: 1, progress: 'half' }],
    message_upserts: [tool(1)],
    ...written('hello'),
  }

  it('is read as it stands', () => {
    const run = runView({ messages: [text(0), tool(1)], user_turns: [userTurn('turn')], steer_turns: [] })
    // The reader adds optional fields such as `request_user_turn` as undefined, which toEqual
    // treats as absent.
    expect(read(snapshot(1, run))).toEqual(snapshot(1, run))
    expect(read(snapshot(1, null))).toEqual(snapshot(1, null))
    expect(read(delta(2, change))).toEqual(delta(2, change))
  })

  it('loses only the entries of a snapshot that make no sense', () => {
    // Null is no record and 'x' is no block id, so both go; block 1 merely lacks its content and
    // gets an empty one.
    const run = { ...runView(), messages: [null, { id: 'x', type: 'text' }, { id: 1, type: 'text' }] }
    expect(read(snapshot(1, { ...run, user_turns: null, steer_turns: [5] } as never))).toMatchObject({
      snapshot: { current_run_view: { messages: [text(1, '')], user_turns: [], steer_turns: [] } },
    })
  })

  // Each frame still names its session, so the answer can ask for a new snapshot instead of being
  // undefined.
  it.each<[string, object]>([
    ['a snapshot without its epoch', { ...snapshot(1), epoch: '' }],
    ['a number that is none', { ...delta(1), seq: '1' }],
    ['a snapshot of nothing', { ...snapshot(1), snapshot: undefined }],
    ['a run without a status', snapshot(1, { ...runView(), status: '' })],
    ['a delta of nothing', { ...delta(1), delta: undefined }],
    ['a piece of text without a block', delta(1, { message_appends: [{ content: 'lost' } as never] })],
    ['a piece of text that is none', delta(1, written({} as never))],
    ['a list that is none', delta(1, { message_upserts: {} as never })],
    ['a status that is none', delta(1, { run: { run_id: 'run', status: null as never } })],
    ['a new run without a name', delta(1, { current_run_view: { ...runView(), run_id: '' } })],
  ])('is asked for afresh after %s', (_, frame) => {
    expect(read(frame)).toEqual({ type: 'runtime_dropped', session_id: 'session' })
  })
})
