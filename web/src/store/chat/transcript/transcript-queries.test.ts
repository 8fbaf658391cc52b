/*
 * Puts two stored exchanges, a reply without a user's turn and an unsent message into one list,
 * then asks the query functions about it, so that the answers show how unconfirmed and unpaired
 * turns are treated.
 */
import { expect, it } from 'vitest'
import { hasUserTurnForAssistant, isUserInLatestTurn } from './transcript-queries'
import { exchanges, openTranscript, replied } from './transcript.fixtures'
import type { ChatAssistantTurn, ChatUserTurn } from '../types'

it('knows what can be edited and what can be tried again', () => {
  const { transcript } = openTranscript()
  transcript.replaceMessages([...exchanges(1, 2), replied('alone', 'turn3', 3)])
  transcript.appendToView(transcript.createOptimisticUserTurn(' not sent yet '))
  const { messages } = transcript
  const [, firstReply, input, reply, alone] = messages

  expect(transcript.latestOptimisticUserText()).toBe('not sent yet')
  // Index 2 is the user's turn of `turn2`: the optimistic one behind it is passed over, although
  // `latestOptimisticUserText` does read it.
  expect(messages.map(transcript.isLatestVisibleUserTurn).indexOf(true)).toBe(2)
  expect(messages.map(transcript.isLatestVisibleAssistantTurn).indexOf(true)).toBe(4)
  // The last confirmed turn is `alone` with `turn3`, so `turn2` is not the latest until the list
  // is cut to four.
  expect(isUserInLatestTurn(messages, input as ChatUserTurn)).toBe(false)
  expect(isUserInLatestTurn(messages.slice(0, 4), input as ChatUserTurn)).toBe(true)
  const answersAnInput = [firstReply, reply, alone].map((turn) =>
    hasUserTurnForAssistant(messages, turn as ChatAssistantTurn),
  )
  expect(answersAnInput).toEqual([true, true, false])
  expect(transcript.findTurnByTurnId('turn2', 'assistant')).toBe(reply)
  expect(transcript.findTurnByTurnId('', 'assistant')).toBeUndefined()
})
