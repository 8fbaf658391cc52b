import { describe, expect, it } from 'vitest'
import { reasoning, runView, steer, text, tool, userTurn, written } from '../chat.fixtures'
import { applyRunPatch, cloneRunView } from './run-patch'
import type { RuntimeDelta, RunView } from '../types'

const changed = (run: Partial<RunView>, delta: RuntimeDelta) => applyRunPatch(runView(run), delta)!

it('has nothing to change before a run is there', () => {
  expect(applyRunPatch(null, written('lost'))).toBeNull()
  expect(applyRunPatch(null, { current_run_view: runView(), ...written('kept') })?.messages).toEqual([
    text(0, 'kept'),
  ])
})

describe('the fields of the run', () => {
  const failed = { status: 'errored', error_code: 'model.gone', request_id: 'request' }

  it.each<[string, Partial<RunView>, RuntimeDelta, Partial<RunView>]>([
    ['a patch', {}, { run: { run_id: 'run', ...failed } }, failed],
    ['a patch of another run', {}, { run: { run_id: 'other', ...failed } }, { status: 'running' }],
    ['a null', { error_code: 'old' }, { run: { run_id: 'run', error_code: null } }, { error_code: null }],
    ['a retry', {}, { run: { run_id: 'run', retry: { attempt: 2 } } }, { retry: { attempt: 2 } }],
  ])('take %s', (_, run, delta, expected) => {
    expect(changed(run, delta)).toMatchObject(expected)
  })

  it('forget a retry that is over, whatever else the change says of it', () => {
    const run = { run_id: 'run', retry: { attempt: 2 }, clear_retry: true }
    expect(changed({ retry: { attempt: 1 } }, { run })).not.toHaveProperty('retry')
  })

  it('leave the rest of a change alone when they belong to another run', () => {
    const next = changed({}, { run: { run_id: 'other', status: 'lost' }, ...written('hello') })
    expect(next).toMatchObject({ status: 'running', messages: [text(0, 'hello')] })
  })
})

describe('the blocks of the reply', () => {
  it.each<[string, RunView['messages'], RuntimeDelta, RunView['messages']]>([
    ['grow', [text(0, 'Hel')], written('lo'), [text(0, 'Hello')]],
    ['begin with their first piece', [text(0)], written('new', 1), [text(0), text(1, 'new')]],
    [
      'are told apart by kind as well',
      [reasoning(0, 'hm')],
      written('so', 0),
      [reasoning(0, 'hm'), text(0, 'so')],
    ],
    [
      'stand in the order of their ids',
      [text(0), text(4)],
      { message_upserts: [tool(2)] },
      [text(0), tool(2), text(4)],
    ],
    [
      'keep their id when a call comes back under another one',
      [tool(1, { tool_call_id: 'call' }), text(2)],
      { message_upserts: [tool(2, { tool_call_id: 'call', output: 'done' })] },
      [tool(1, { tool_call_id: 'call', output: 'done' }), text(2)],
    ],
    [
      'gain progress and a newer input',
      [tool(1, { progress: ['a'], input: { path: '/old' } })],
      { progress_appends: [{ id: 1, input: { path: '/new' }, progress: 'b' }] },
      [tool(1, { progress: ['a', 'b'], input: { path: '/new' } })],
    ],
    [
      'gain no progress without a tool call',
      [text(1)],
      { progress_appends: [{ id: 1, progress: 'lost' }] },
      [text(1)],
    ],
    [
      'start over',
      [text(0, 'old'), tool(1)],
      { reset_messages: true, ...written('again') },
      [text(0, 'again')],
    ],
  ])('%s', (_, messages, delta, expected) => {
    expect(changed({ messages }, delta).messages).toEqual(expected)
  })

  it('that a change does not name stay the same objects, and what was there before stays as it was', () => {
    const before = runView({ messages: [text(0), tool(1), text(2, 'Hel')], user_turns: [userTurn('turn')] })
    const was = structuredClone(before)
    const after = applyRunPatch(before, written('lo', 2))!
    expect(after.messages.map((block, index) => block === before.messages[index])).toEqual([
      true,
      true,
      false,
    ])
    expect(after.user_turns).toBe(before.user_turns)
    expect(before).toEqual(was)
  })
})

describe('the inputs of the run', () => {
  it('list the one that started it from the first change on', () => {
    const request = userTurn('turn')
    expect(changed({ request_user_turn: request }, {}).user_turns).toEqual([request])
    const edited = { replacement_user_turn: userTurn('edited') }
    expect(changed({ operation: edited }, {}).user_turns).toEqual([userTurn('edited')])
  })

  it('are replaced by their turn, appended, and need one', () => {
    const next = changed(
      { user_turns: [userTurn('a'), userTurn('b')] },
      { user_turn_upserts: [userTurn('a', { text: 'newer' }), userTurn('c'), userTurn('')] },
    )
    expect(next.user_turns?.map((turn) => turn.text)).toEqual(['newer', 'question b', 'question c'])
  })

  it('gain and lose steers by their item', () => {
    const next = changed(
      { steer_turns: [steer('a'), steer('b', { status: 'queued' })] },
      { steer_turn_upserts: [steer('b'), steer('c')], steer_turn_removals: ['a', ''] },
    )
    expect(next.steer_turns).toEqual([steer('b'), steer('c')])
  })
})

it('copies a run so deep that the frame it came in can change', () => {
  const options = [{ id: 'yes', label: 'Yes' }]
  const question = { id: 'q', text: 'Sure?', kind: 'single_select' as const, options }
  const run = runView({
    messages: [
      tool(0, {
        progress: ['a'],
        user_input: { user_input_id: 'ask', status: 'pending', questions: [question] },
      }),
      { id: 1, type: 'attachments', attachments: [{ name: 'a.png' }] },
    ],
    user_turns: [userTurn('turn', { attachments: [{ name: 'b.png' }] })],
    steer_turns: [steer('item')],
    operation: { replacement_user_turn: userTurn('edited') },
  })
  const was = structuredClone(run)
  const copy = cloneRunView(run)
  expect(copy).toEqual(was)

  options[0]!.label = 'No'
  const [call, files] = run.messages as [ReturnType<typeof tool>, { attachments: { name: string }[] }]
  call.progress!.push('b')
  files.attachments[0]!.name = 'other'
  run.steer_turns![0]!.text = 'other'
  run.user_turns![0]!.attachments![0]!.name = 'other'
  run.operation!.replacement_user_turn!.text = 'other'
  expect(copy).toEqual(was)
})
