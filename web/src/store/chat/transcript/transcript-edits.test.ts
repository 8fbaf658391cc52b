/*
 * Checks that turns can be swapped in and out of a transcript without losing their places. The
 * setup replaces the second of two exchanges with an optimistic one and keeps the replaced turns,
 * which taking back needs. The tests compare lists of keys, so a wrong order or a duplicate shows
 * at once.
 */
import { describe, expect, it } from 'vitest'
import { asked, exchanges, keys, openTranscript } from './transcript.fixtures'

/** Two exchanges, of which an edit replaces the second. */
function edit() {
  const { transcript } = openTranscript()
  transcript.replaceMessages(exchanges(1, 2))
  const user = transcript.createOptimisticUserTurn('edited')
  const reply = transcript.createOptimisticAssistantTurn()
  // Index 2 is 'u2', so the cut takes 'u2' and 'a2' and leaves 'u1' and 'a1'.
  const replaced = transcript.replaceTailFromTurn(transcript.messages[2]!, [user, reply])
  const takeBack = () => transcript.restoreTailFromOptimistic(user, reply, replaced)
  return { transcript, user, reply, replaced, takeBack }
}

describe('an edit', () => {
  it('replaces the end of the transcript', () => {
    const { transcript, user, reply, replaced } = edit()
    expect(keys(transcript.messages)).toEqual(['u1', 'a1', user.id, reply.id])
    expect(keys(replaced)).toEqual(['u2', 'a2'])
  })

  it('finds its turn by the id that the server gave it', () => {
    const { transcript } = openTranscript()
    transcript.replaceMessages(exchanges(1, 2))
    // A fresh object that isn't in the list, so the search by object fails and the ids decide.
    const [stored] = transcript.normalizeTurns([asked('u2', '', 2)])
    expect(keys(transcript.replaceTailFromTurn(stored!, []))).toEqual(['u2', 'a2'])
  })

  // Each change happens between the edit and taking it back. With nothing left of the edit, the
  // old turns go to the end; turns that a page has brought back already are not inserted twice.
  it.each<[string, (opened: ReturnType<typeof edit>) => void]>([
    ['', () => {}],
    ['when its reply is gone already', ({ transcript, reply }) => transcript.removeFromView(reply)],
    [
      'when nothing of it is left',
      ({ transcript, user, reply }) => [user, reply].forEach(transcript.removeFromView),
    ],
    ['when a page brought the old turns back', ({ transcript }) => transcript.mergeMessages(exchanges(2, 2))],
  ])('can be taken back %s', (_, change) => {
    const opened = edit()
    change(opened)
    opened.takeBack()
    expect(keys(opened.transcript.messages)).toEqual(['u1', 'a1', 'u2', 'a2'])
  })
})

it('a turn that a send holds takes the place of its other copy', () => {
  const { transcript } = openTranscript()
  transcript.replaceMessages(exchanges(1, 2))
  const reply = transcript.createOptimisticAssistantTurn()
  reply.turnId = 'turn1'
  const other = transcript.createOptimisticAssistantTurn()
  // The first takes the place of 'a1', which has the same turn id and role. The second has no turn
  // id and goes to the end. The repeated one is shown already and changes nothing.
  for (const turn of [reply, other, reply]) transcript.reattachTurnToSession(turn)
  expect(keys(transcript.messages)).toEqual(['u1', reply.id, 'u2', 'a2', other.id])
})
