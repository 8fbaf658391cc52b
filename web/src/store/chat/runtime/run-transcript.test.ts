/*
 * Checks how a run is laid out as transcript turns. Most cases are table rows that change a few
 * fields of a default run and compare a one-line summary of each turn, so a row shows order, ids
 * and splits at once. The later cases look at what the summary leaves out: positions, steer names,
 * the error block and the facts about the run. The last one puts a patched run through the layout
 * again and compares objects by identity.
 */
import { describe, expect, it } from 'vitest'
import { runView, steer, text, tool, userTurn, written } from '../chat.fixtures'
import { applyRunPatch } from './run-patch'
import { transcriptForRun } from './run-transcript'
import type { RunView, UIMessage } from '../types'

/** One line per turn: its render id, and what it says or which blocks it has. */
function layout(run: Partial<RunView>) {
  // The ids printed are those after the layout has renumbered the blocks, not always those that
  // the row passed in.
  return transcriptForRun(runView(run)).turns.map(({ id, role, text: said, messages }) =>
    role === 'user' ? `${id} = ${said}` : `${id} [${messages!.map((block) => block.id).join(' ')}]`,
  )
}

/**
 * Id 9 lies below the 10 of a later text on purpose: the expected `[0 10 9]` shows that a status
 * goes last whatever its id.
 */
const status: UIMessage = { id: 9, type: 'status', name: 'compacting' }
const blocks = [0, 1, 2, 3, 4, 5].map((id) => text(id))

describe('a run', () => {
  // Each row has a name, the fields that differ from the default run, and the expected lines. The
  // default run is active and has the turn id `turn`. In the row with an earlier reply, its blocks
  // 7 and 8 become 0 and 1, and the run's own 0 and 1 move up by two to 2 and 3.
  it.each<[string, Partial<RunView>, string[]]>([
    ['that has written nothing yet waits with an empty reply', {}, ['runtime:turn:assistant []']],
    ['that ended without a word has no reply', { status: 'completed' }, []],
    [
      'shows its request before its reply',
      { request_user_turn: userTurn('turn'), messages: [text(0)] },
      ['runtime:turn:user = question turn', 'runtime:turn:assistant [0]'],
    ],
    [
      'gives an input without a turn its own',
      { request_user_turn: userTurn(''), status: 'completed' },
      ['runtime:turn:user = question '],
    ],
    [
      'says last what it is doing',
      { messages: [text(0), status, text(10)] },
      ['runtime:turn:assistant [0 10 9]'],
    ],
    [
      'that ended is doing nothing any more',
      { status: 'completed', messages: [text(0), status] },
      ['runtime:turn:assistant [0]'],
    ],
    [
      'goes on from an earlier reply',
      {
        resume_turn: { turn_id: 'earlier', messages: [text(7), text(8)] },
        messages: [text(0), text(1)],
      },
      ['runtime:earlier:assistant [0 1 2 3]'],
    ],
    ['that only changes settings adds nothing', { configuration_only: true, messages: blocks }, []],
  ])('%s', (_, run, expected) => {
    expect(layout(run)).toEqual(expected)
  })
})

describe('what is put into a run while it writes', () => {
  // `after_message_id` names the last block before the cut and counts in the run's own ids: with
  // two earlier blocks, 0 becomes 0 + 2, so the cut falls after block 2. A steer's user turn keeps
  // its provisional render id even with a durable turn. In the last row there is no reply to
  // split, so the durable turn is shown as a plain user turn under its own id.
  it.each<[string, Partial<RunView>, string[]]>([
    [
      'splits the reply',
      { messages: blocks, steer_turns: [steer('item', { after_message_id: 2 })] },
      [
        'runtime:turn:assistant [0 1 2]',
        'runtime:queue-steer:item:user = steer item',
        'runtime:queue-steer:item:assistant [3 4 5]',
      ],
    ],
    [
      'splits it by the blocks of this run when an earlier reply stands before them',
      {
        resume_turn: { turn_id: 'turn', messages: [text(0), text(1)] },
        messages: [text(0), text(1)],
        steer_turns: [steer('item', { after_message_id: 0 })],
      },
      [
        'runtime:turn:assistant [0 1 2]',
        'runtime:queue-steer:item:user = steer item',
        'runtime:queue-steer:item:assistant [3]',
      ],
    ],
    [
      'shows once when it has a durable turn',
      {
        messages: blocks,
        user_turns: [userTurn('turn'), userTurn('durable', { text: 'as stored' })],
        steer_turns: [steer('item', { turn_id: 'durable', after_message_id: 4 })],
      },
      [
        'runtime:turn:user = question turn',
        'runtime:turn:assistant [0 1 2 3 4]',
        'runtime:queue-steer:item:user = as stored',
        'runtime:durable:assistant [5]',
      ],
    ],
    [
      'follows in the order of writing, with an open reply at the end',
      {
        messages: [text(0)],
        steer_turns: [
          steer('late', { timestamp: '2024-01-02T04:00:00Z' }),
          steer('early', { timestamp: '2024-01-02T03:30:00Z' }),
        ],
      },
      [
        'runtime:turn:assistant [0]',
        'runtime:queue-steer:early:user = steer early',
        'runtime:queue-steer:late:user = steer late',
        'runtime:queue-steer:late:assistant []',
      ],
    ],
    [
      'goes with the run when it never became part of it',
      {
        status: 'completed',
        messages: [text(0)],
        steer_turns: [steer('item', { status: 'queued' })],
      },
      ['runtime:turn:assistant [0]'],
    ],
    [
      'stays when the run ends before a word was written',
      {
        status: 'aborted',
        user_turns: [userTurn('turn'), userTurn('durable', { text: 'as stored' })],
        steer_turns: [steer('item', { turn_id: 'durable' })],
      },
      ['runtime:turn:user = question turn', 'runtime:durable:user = as stored'],
    ],
  ])('%s', (_, run, expected) => {
    expect(layout(run)).toEqual(expected)
  })

  it('is named, so that the transcript can tell it from an ordinary input', () => {
    const run = runView({
      messages: blocks,
      steer_turns: [steer('a'), steer('b', { turn_id: 'durable', turn_position: 3, after_message_id: 2 })],
    })
    const { steerTurnIds, turns } = transcriptForRun(run)
    expect(steerTurnIds).toEqual(['queue-steer:a', 'durable'])
    // Steer `a` has no position, so neither its user turn nor the reply after it has one; `b`
    // gives its 3 to both of its turns.
    expect(turns.map((turn) => turn.turn_position)).toEqual([1, undefined, undefined, 3, 3])
  })
})

describe('a failed run', () => {
  const failed = { status: 'errored', error_code: 'model.gone', request_id: 'request' }

  it('says so after what it had written', () => {
    const [reply] = transcriptForRun(runView({ ...failed, messages: [text(0), status] })).turns
    // The error gets id 10 because the status with id 9 still counts towards the highest id,
    // though an ended run no longer shows it.
    expect(reply!.messages).toEqual([
      text(0),
      { id: 10, type: 'error', code: 'model.gone', content: '', request_id: 'request' },
    ])
  })

  it('says so once', () => {
    const error: UIMessage = { id: 1, type: 'error', code: 'model.gone', content: 'It left.' }
    // An error block that the run already has is kept with its own text, and none is made from
    // `error_code`.
    expect(transcriptForRun(runView({ ...failed, messages: [error] })).turns[0]!.messages).toEqual([error])
  })
})

it('carries what the transcript needs to know of the run', () => {
  const operation = { replace_from_message_id: '42' }
  expect(transcriptForRun(runView({ invocation_id: 'call', operation }))).toMatchObject({
    runId: 'run',
    turnId: 'turn',
    turnPosition: 1,
    invocationId: 'call',
    status: 'running',
    operation,
    streaming: true,
  })
})

it('touches only the turn and the block that grow', () => {
  // The earlier block moves the run's ids up by one, so the steer cuts after block 2. That gives
  // four turns: the request, blocks 0 to 2, the steer, and block 3.
  const run = runView({
    request_user_turn: userTurn('turn'),
    resume_turn: { turn_id: 'turn', messages: [text(0)] },
    messages: [tool(0), text(1), text(2)],
    steer_turns: [steer('item', { after_message_id: 1 })],
  })
  const before = transcriptForRun(run)
  // The run's block 2 is the block shown as 3, so only the last turn may be a new object. This
  // needs both halves: the patch must share the untouched blocks, and the layout must return the
  // same renumbered copy for each of them.
  const after = transcriptForRun(applyRunPatch(run, written(' and on', 2)), before)
  expect(after.turns.map((turn, index) => turn === before.turns[index])).toEqual([true, true, true, false])

  // Even an empty delta gives a new run object, yet the whole list of turns has to stay the same
  // one.
  const same = transcriptForRun(applyRunPatch(run, {}), before)
  expect(same.turns).toBe(before.turns)
})
