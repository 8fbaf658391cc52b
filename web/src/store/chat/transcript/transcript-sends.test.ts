/*
 * Ends optimistic replies with different failures and checks which turns stay in the view and
 * which blocks the reply then holds. The outcome depends on the kind of failure, on what the reply
 * had written and on whether the message is known to be sent. A last table checks which blocks
 * count as visible, since that decides between keeping a reply and removing it.
 */
import { describe, expect, it } from 'vitest'
import { text } from '../chat.fixtures'
import { exchanges, keys, openTranscript } from './transcript.fixtures'
import type { UIMessage } from '../types'

/**
 * `finalizeStreamFailure` knows a stop by the name `AbortError`; the message plays no part.
 */
const stop = Object.assign(new Error('aborted'), { name: 'AbortError' })
/**
 * The spaces and the number are there to be lost: the block gets the trimmed message, and of
 * `args` just the string `m`, as `told` expects.
 */
const refusal = Object.assign(new Error(' The model is gone. '), {
  feedback: {},
  cause: { code: 'model.gone', args: { model: 'm', tries: 3 }, request_id: 'request' },
})
const unexplained = new Error('WebSocket is not connected')

describe('a reply that cannot go on', () => {
  const error = (id: number, fields: object) => ({ id, type: 'error', ...fields })
  const told = {
    code: 'model.gone',
    content: 'The model is gone.',
    args: { model: 'm' },
    request_id: 'request',
  }

  // Each row gives the failure, `keepTurn`, the blocks before, the turns that stay and, where it
  // matters, the blocks after. An added error takes the id after the last block, so 4 is followed
  // by 5, and an empty reply starts at 0.
  it.each<[string, Error, boolean, UIMessage[], string, object[]?]>([
    ['keeps what it wrote when it was stopped', stop, false, [text(0)], 'user reply', [text(0)]],
    ['leaves the message when it was stopped before a word', stop, false, [], 'user'],
    ['says why below what it wrote', refusal, false, [text(4)], 'user reply', [text(4), error(5, told)]],
    ['says why when that is all there is', refusal, false, [], 'user reply', [error(0, told)]],
    [
      'completes the reason that is there',
      refusal,
      false,
      [{ id: 0, type: 'error', code: 'model.gone' }],
      'user reply',
      [error(0, told)],
    ],
    [
      'stays when the message was sent',
      unexplained,
      true,
      [],
      'user reply',
      [error(0, { content: 'WebSocket is not connected' })],
    ],
    ['goes with its message when nothing can be said of it', unexplained, false, [], ''],
  ])('%s', (_, failure, keepTurn, messages, expected, expectedBlocks) => {
    const { transcript } = openTranscript()
    const user = transcript.createOptimisticUserTurn('Hi')
    const reply = transcript.createOptimisticAssistantTurn()
    Object.assign(reply, { messages })
    // With a shared turn id, the last row removes both turns at once through `removeRuntimeTurn`.
    for (const turn of [user, reply]) turn.turnId = 'turn'
    transcript.appendToView(user, reply)

    transcript.finalizeStreamFailure(reply, failure, keepTurn)
    const names = transcript.messages.map((turn) => (turn === user ? 'user' : 'reply'))
    expect(names.join(' ')).toBe(expected)
    if (expectedBlocks) expect(reply.messages).toEqual(expectedBlocks)
  })

  it('without a turn of its own goes alone', () => {
    const { transcript } = openTranscript()
    const reply = transcript.createOptimisticAssistantTurn()
    transcript.replaceMessages(exchanges(1, 1))
    transcript.appendToView(reply)
    // The reply has no `turnId`, so it is removed by itself and the stored exchange stays.
    transcript.finalizeStreamFailure(reply, unexplained)
    expect(keys(transcript.messages)).toEqual(['u1', 'a1'])
  })
})

// A status never counts, and an error needs a code or some content. Other blocks count even when
// empty, as the last row shows.
it.each<[UIMessage, boolean]>([
  [{ id: 0, type: 'status', name: 'compacting' }, false],
  [{ id: 0, type: 'error', content: '' }, false],
  [{ id: 0, type: 'error', code: 'gone' }, true],
  [text(0, ''), true],
])('%j can be seen: %s', (block, expected) => {
  const { transcript } = openTranscript()
  const reply = transcript.createOptimisticAssistantTurn()
  reply.messages = [block]
  expect(transcript.hasVisibleAssistantBlocks(reply)).toBe(expected)
})
