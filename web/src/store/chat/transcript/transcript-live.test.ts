/*
 * Checks how the state of a live run is merged into the turns on screen. Most tests open a
 * transcript from the fixtures, put history or an optimistic send into it, and then feed it a run
 * through `startRun`, `changeRun` and `endRun`. What counts is the keys and the text of the turns
 * afterwards, because a turn that changes its key would be drawn as a new one. The later groups
 * cover input that splits a reply, runs that replace the end of the transcript, and the reports of
 * file changes.
 */
import { describe, expect, it, vi } from 'vitest'
import { effect } from 'vue'
import { runView, steer, text, tool, userTurn, written } from '../chat.fixtures'
import { transcriptForRun } from '../runtime/run-transcript'
import { exchanges, keys, lines, openTranscript } from './transcript.fixtures'
import type { ChatAssistantTurn } from '../types'

/**
 * Spread into a run so that it brings its question too. Runs without it put only a reply on
 * screen.
 */
const question = (turn_id: string) => ({ turn_id, request_user_turn: userTurn(turn_id) })

/** What a send into the session puts on screen. */
function send({ transcript }: ReturnType<typeof openTranscript>, invocationId = 'call') {
  // Both turns carry the same invocation id, the only thing by which `bindRuntimeTurn` can find
  // them before they have a turn id.
  const user = transcript.createOptimisticUserTurn('Hi', [], invocationId)
  const reply = transcript.createOptimisticAssistantTurn(invocationId)
  transcript.appendToView(user, reply)
  return { user, reply }
}

describe('a run that was accepted', () => {
  it('gives its ids to the turns of its send', () => {
    const opened = openTranscript()
    const { user, reply } = send(opened)
    opened.transcript.bindRuntimeTurn('call', 'turn', 'run', 4)
    for (const turn of [user, reply]) {
      expect(turn).toMatchObject({ turnId: 'turn', runtimeRunId: 'run', turnPosition: 4 })
    }
  })

  it('removes them when the exchange is on screen already', () => {
    const opened = openTranscript()
    opened.transcript.replaceMessages(exchanges(1, 1))
    send(opened)
    // History shows `turn1` in both roles, so both turns of the send are doubles and go.
    opened.transcript.bindRuntimeTurn('call', 'turn1', 'run')
    expect(keys(opened.transcript.messages)).toEqual(['u1', 'a1'])
  })

  it('keeps the waiting reply when only the message was stored yet', () => {
    const opened = openTranscript()
    // Only `u1` is there. Doubles are judged by role, so the optimistic question goes, while the
    // reply stays and takes over `turn1`.
    opened.transcript.replaceMessages(exchanges(1, 1).slice(0, 1))
    const { reply } = send(opened)
    opened.transcript.bindRuntimeTurn('call', 'turn1', 'run')
    expect(keys(opened.transcript.messages)).toEqual(['u1', reply.id])
  })
})

describe('a reply that grows', () => {
  it('draws nothing but its last block', () => {
    const { transcript, startRun, changeRun } = openTranscript()
    transcript.replaceMessages(exchanges(1, 2))
    startRun({ ...question('turn3'), turn_position: 3, messages: [tool(0), text(1, 'a')] })
    const reply = transcript.messages.at(-1) as ChatAssistantTurn
    const [firstBlock] = reply.messages

    // Each effect runs once when it is created and again, synchronously, whenever something that
    // it read changes. The call counts therefore show which parts of the screen a piece of text
    // would redraw.
    const drawList = vi.fn<() => unknown>(() => transcript.messages.map(({ id }) => id))
    const drawQuestion = vi.fn<() => unknown>(() => (transcript.messages[4] as { text?: string }).text)
    const drawReply = vi.fn<() => unknown>(() => reply.messages.length)
    for (const draw of [drawList, drawQuestion, drawReply]) effect(draw)
    for (const piece of 'bcd') changeRun(written(piece, 1))

    expect(reply.messages[1]).toEqual(text(1, 'abcd'))
    expect(reply.messages[0]).toBe(firstBlock)
    // Three pieces arrive: the list and the question stay at their first run, and the reply comes
    // to 1 + 3 = 4.
    expect([drawList, drawQuestion, drawReply].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 4])
  })

  it('keeps an answer on screen that the run does not know yet', () => {
    const { transcript, startRun, changeRun } = openTranscript()
    const approval = { approval_id: 'ask', status: 'pending' }
    startRun({ messages: [tool(0, { approval }), text(1, 'a')] })
    // The decision is made on the shown block only; the run's own block still says `pending`. A
    // piece for block 1 leaves the source of block 0 the same object, so the shown block is kept
    // along with its decision.
    transcript.markToolApprovalDecision('ask', 'approved')
    changeRun(written('b', 1))
    expect(transcript.messages[0]).toMatchObject({ messages: [{ approval: { status: 'approved' } }, {}] })
  })

  it('goes on after a page of history took its place', () => {
    const { transcript, startRun, changeRun } = openTranscript()
    startRun({ ...question('turn1'), messages: [text(0, 'a')] })
    const shown = keys(transcript.messages)
    // The page brings the same exchange as `u1` and `a1`, but the keys that were shown first have
    // to survive, and the next piece must still find the reply and make it stream again.
    transcript.replaceMessages(exchanges(1, 1))
    changeRun(written('b'))
    expect(lines(transcript.messages)).toEqual([`${shown[0]}: question turn1`, `${shown[1]}> ab`])
    expect(transcript.messages[1]!.streaming).toBe(true)
  })
})

describe('something put into a reply', () => {
  it('splits it, and keeps its keys when it gets a turn of its own', () => {
    const { transcript, startRun, changeRun } = openTranscript()
    startRun({ turn_position: 1, messages: [text(0, 'before')], steer_turns: [steer('item')] })
    changeRun(written('after', 1))
    const shown = lines(transcript.messages)
    expect(shown).toEqual([
      'runtime:turn:assistant> before',
      'runtime:queue-steer:item:user: steer item',
      'runtime:queue-steer:item:assistant> after',
    ])
    // The steer keeps its id but gets another turn id. `renameSteers` moves the shown steer and
    // the reply below it to `durable` before they are matched, so neither gets a new key.
    changeRun({ steer_turn_upserts: [steer('item', { turn_id: 'durable', turn_position: 2 })] })
    expect(lines(transcript.messages)).toEqual(shown)
    expect(transcript.messages.map(({ turnId }) => turnId)).toEqual(['turn', 'durable', 'durable'])
    expect(transcript.messages.map(({ streaming }) => streaming)).toEqual([false, false, true])
  })

  it('is not taken for the input that a retry answers', () => {
    const { transcript, startRun } = openTranscript()
    transcript.replaceMessages(exchanges(1, 1))
    const operation = { replace_from_message_id: 'a1' }
    const steers = [steer('item', { turn_id: 'durable', turn_position: 2 })]
    // This run brings no question, so the steer is its only user turn. It must not take the place
    // of `u1`, which the retry answers.
    startRun({ turn_id: 'turn1', operation, messages: [text(0, 'again')], steer_turns: steers })
    expect(lines(transcript.messages)).toEqual([
      'u1: question turn1',
      'a1> again',
      'runtime:queue-steer:item:user: steer item',
      'runtime:durable:assistant> ',
    ])
  })
})

describe('a retry or an edit in another window', () => {
  const operation = { replace_from_message_id: 'a2' }

  it.each([
    ['under the same turn id', 'turn2', 'a2> new'],
    ['under a turn id of its own', 'turn9', 'runtime:turn9:assistant> new'],
  ])('replaces the end of the transcript, %s', (_, turn_id, expected) => {
    const { transcript, startRun, changeRun } = openTranscript()
    transcript.replaceMessages(exchanges(1, 3))
    // The transcript holds u1, a1, u2, a2, u3, a3. `a2` is at index 3, so the first three turns
    // are kept and everything from there on gives way to the new reply.
    startRun({ turn_id, turn_position: 2, operation, messages: [text(0, 'new')] })
    changeRun({ message_upserts: [text(1, 'more')] })
    // Exactly two lines after the first exchange prove that `u3` and `a3` are gone, and that the
    // second change did not cut again.
    expect(lines(transcript.messages).slice(2)).toEqual(['u2: question turn2', `${expected} | more`])
  })

  it('replaces it once: what comes below the new reply stays', () => {
    const { transcript, startRun, endRun } = openTranscript()
    transcript.replaceMessages(exchanges(1, 2))
    startRun({ turn_id: 'turn2', turn_position: 2, operation, messages: [text(0, 'new')] })
    const next = transcript.createOptimisticUserTurn('next')
    transcript.appendToView(next)
    // The operation is still part of the run when it ends. By then `a2` belongs to this run, so
    // `replacedTail` finds nothing to replace; a second cut at that place would take `next` away.
    endRun()
    expect(keys(transcript.messages)).toEqual(['u1', 'a1', 'u2', 'a2', next.id])
  })

  it('asks for the history once when it does not show what is replaced', () => {
    const { transcript } = openTranscript()
    // The same object has to be applied twice, since a refusal is remembered by the identity of
    // the slice.
    const slice = transcriptForRun(runView({ operation, messages: [text(0)] }))
    expect(transcript.applyRuntimeTranscript(slice)).toBe(false)
    expect(transcript.messages).toEqual([])
    expect(transcript.applyRuntimeTranscript(slice)).toBe(true)
    expect(keys(transcript.messages)).toEqual(['runtime:turn:assistant'])
  })
})

it('tells open files of each change that a tool of the run made, once', () => {
  const bumpFsChangedAtIfFsMutation = vi.fn()
  const { startRun, changeRun, endRun } = openTranscript({ bumpFsChangedAtIfFsMutation })
  startRun({ messages: [tool(0), text(1)] })
  changeRun(written('more', 1))
  // Reports are remembered for each block object. The text piece leaves the tool block as it is,
  // but this upsert brings a new one, which is reported with `running: false`. Ending the run,
  // even twice, adds none.
  changeRun({ message_upserts: [tool(0, { running: false })] })
  endRun()
  endRun()
  expect(bumpFsChangedAtIfFsMutation.mock.calls.map(([block]) => block.running)).toEqual([true, false])

  // This run had already ended when it was first seen, and it is not the one being followed, so
  // its tool is no news and the count stays at 2.
  startRun({ run_id: 'long ago', turn_id: 'other', status: 'completed', messages: [tool(0)] })
  expect(bumpFsChangedAtIfFsMutation).toHaveBeenCalledTimes(2)
})
