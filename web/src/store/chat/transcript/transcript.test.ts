// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { writtenReplies } from '@dev/server/chat/prompts'
import { openChat } from '@dev/server/chat/testing'
import { startTestServer } from '@dev/server/testing'
import { botIds } from '@dev/server/world/bots'
import { createEmptyRuntimeProjection, reduceRuntimeProjection } from '../runtime/runtime-projection'
import { keys, openTranscript } from './transcript.fixtures'
import type { ChatMessage, UITurn } from '../types'

// The real store needs the browser's storage.
vi.mock('../../user', () => ({ useUserStore: () => ({ userInfo: { id: '' } }) }))

const BOT = botIds.atlas
let server: Awaited<ReturnType<typeof startTestServer>>

beforeAll(async () => {
  server = await startTestServer()
  await server.control({ do: 'pace', factor: 0.02 })
})
afterAll(() => server.close())

/**
 * Opens a transcript that reads its history from the test server instead of the fixture's own
 * store. Each call makes a separate controller, so two transcripts of one session share no turns.
 */
function transcriptOf(sessionId: string) {
  const history = `/api/tavro/bots/${BOT}/messages?session_id=${sessionId}`
  const fetchMessages = async () =>
    (await server.as('elena').call<{ items: UITurn[] }>('GET', history)).body.items
  return openTranscript({ currentBotId: BOT, sessionId, fetchMessages }).transcript
}

/** What the user sees of the turns, whatever copy of them it is. */
const seen = (turns: readonly ChatMessage[]) =>
  turns.map((turn) => {
    if (turn.role === 'user') return turn.text
    if (turn.role === 'system') return turn.backgroundTask
    // Ids and timestamps are left out, since the live and the stored copy may differ in them. A
    // tool is compared by name, input, result and end, another block by its content or, when that
    // is empty, by its type.
    return turn.messages.map((block) => {
      if (block.type === 'tool') return [block.toolName, block.input, block.result, block.done]
      return 'content' in block && block.content ? block.content : block.type
    })
  })

/** The replies without those that wait for the user, or that go on changing after their end. */
const finished = writtenReplies().filter((name) => !/approval|question|background/.test(name))

it.each(finished)('a reload shows what was seen live of the reply "%s"', async (prompt) => {
  const chat = await openChat(server.as('elena'), BOT)
  // A first exchange creates the session, so that the reply under test follows a stored history.
  const { session_id, run_id } = await chat.say('hello')
  chat.follow(session_id)
  await chat.ended(session_id, run_id)
  const transcript = transcriptOf(session_id)
  await transcript.refreshCurrentSession()

  // The same id goes into both optimistic turns and into the request, which ties the server's
  // turns to those already on screen.
  const call = randomUUID()
  transcript.appendToView(
    transcript.createOptimisticUserTurn(prompt, [], call),
    transcript.createOptimisticAssistantTurn(call),
  )
  // The keys as they are before the server has answered. They must stay the same after every
  // frame, or the view would replace turns that the user is looking at.
  const shown = keys(transcript.messages)
  const next = await chat.say(prompt, session_id, call)
  // The frames are replayed after the run has ended, so the loop below sees the whole reply
  // without waiting between frames.
  await chat.ended(session_id, next.run_id)
  let projection = createEmptyRuntimeProjection(session_id)
  for (const frame of chat.frames) {
    if (frame.type !== 'runtime_snapshot' && frame.type !== 'runtime_delta') continue
    projection = reduceRuntimeProjection(projection, frame)
    expect(transcript.applyRuntimeTranscript(projection.transcript)).toBe(true)
    expect(keys(transcript.messages)).toEqual(shown)
  }
  // Taken before the refresh, which works on the same list and could otherwise change both sides
  // of the comparison.
  const live = seen(transcript.messages)

  // This transcript starts empty and gets no frames, so what it shows comes from the stored
  // history alone.
  const reloaded = transcriptOf(session_id)
  await Promise.all([transcript.refreshCurrentSession(), reloaded.refreshCurrentSession()])
  // Cut to the earlier length, because the history may hold more turns after the ones shown.
  expect(keys(transcript.messages).slice(0, shown.length)).toEqual(shown)
  expect(seen(transcript.messages).slice(0, shown.length)).toEqual(live)
  expect(seen(reloaded.messages)).toEqual(seen(transcript.messages))
  chat.close()
})
