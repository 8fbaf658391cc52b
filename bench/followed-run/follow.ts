/**
 * Follows a reply of 200,000 characters that arrives in 10,000 pieces, each shown at once: the last pieces may cost no
 * more than the first.
 */
import '../page'
import { createRuntimeClient } from '@/store/chat/runtime/runtime-client'
import { readServerFrame } from '@/store/chat/wire/server-frames'
import { createTranscriptController } from '@/store/chat/transcript/transcript'
import type { RunView, RuntimeFrame } from '@/store/chat/types'
import { median, report } from '../report'

/**
 * A piece has 20 characters, so the 10,000 pieces make up the 200,000 characters that `follow`
 * checks for at its end.
 */
const PIECES = 10_000
const PIECE = 'words of the reply. '
const PART = 1000
const ROUNDS = 5

const run: RunView = { run_id: 'run', turn_id: 'turn', status: 'running', messages: [] }
const ids = { session_id: 'session', epoch: 'epoch' }
const snapshot = { bot_id: 'bot', current_run_view: run }
const opening = JSON.stringify({ type: 'runtime_snapshot', ...ids, seq: 0, snapshot })
/**
 * The pieces are written out in advance, so that building the JSON stays out of the times. Their
 * `seq` runs on from the snapshot's 0 without a gap: 1 for the first piece, 10,000 for the last.
 */
const pieces = Array.from({ length: PIECES }, (_, index) => {
  const delta = { message_appends: [{ id: 0, type: 'text', content: PIECE }] }
  return JSON.stringify({ type: 'runtime_delta', ...ids, seq: index + 1, delta })
})

/** The time for each thousand pieces, in milliseconds. */
function timeParts(take: (piece: string) => void): number[] {
  // Ten parts come out: pieces 0 to 999, then 1,000 to 1,999, and so on. Callers compare the first
  // with the last.
  const parts: number[] = []
  for (let start = 0; start < PIECES; start += PART) {
    const began = performance.now()
    for (const piece of pieces.slice(start, start + PART)) take(piece)
    parts.push(performance.now() - began)
  }
  return parts
}

/**
 * Each call builds its own transcript and client, so no round starts with the text of the one
 * before. The callbacks that don't matter here do nothing or give back empty results.
 */
function follow() {
  const transcript = createTranscriptController({
    currentBotId: 'bot',
    sessionId: 'session',
    rememberBackgroundTask: (task) => task,
    applyPendingBackgroundEventsToTool() {},
    bumpFsChangedAtIfFsMutation() {},
    fetchMessages: async () => [],
    locateMessage: async () => ({ items: [] }),
    isTurnRuntimeOwned: () => true,
    isSendPending: () => false,
    historyRefreshToken: () => 0,
    reportApiError() {},
  })
  const client = createRuntimeClient({
    send() {},
    onProjection: (_session, { current }) => transcript.applyRuntimeTranscript(current.transcript),
    scheduleFrame: (show) => show(),
  })
  client.subscribe('session')
  const take = (text: string) => client.handleEvent(readServerFrame(text) as RuntimeFrame)
  // The snapshot opens the run with no messages, and is taken before the clock starts.
  take(opening)
  const parts = timeParts(take)
  const reply = transcript.messages.at(-1)
  const block = reply?.role === 'assistant' ? reply.messages[0] : undefined
  // A run that lost pieces would look fast, so its times count only if all the text has arrived.
  if (block?.type !== 'text' || block.content.length !== PIECES * PIECE.length)
    throw new Error('words are missing')
  return parts
}

const total = (parts: number[]) => parts.reduce((sum, part) => sum + part, 0)
/**
 * Milliseconds for 1,000 pieces become microseconds for one: a median of 50 ms gives 50 µs.
 */
const perPiece = (times: number[]) => (median(times) / PART) * 1000

// This round's times are thrown away: it lets the engine compile the code before the rounds that
// count.
follow()
const rounds = Array.from({ length: ROUNDS }, follow)
const parsing = Array.from({ length: ROUNDS }, () => total(timeParts((piece) => JSON.parse(piece))))
const first = perPiece(rounds.map((parts) => parts[0]!))
const last = perPiece(rounds.map((parts) => parts.at(-1)!))
report('A piece at the end of the reply', last, first, 'µs', 'one at its start')
report(`All ${PIECES} pieces`, median(rounds.map(total)), median(parsing), 'ms', 'their parsing')
