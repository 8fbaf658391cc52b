/** A transcript with a small server behind it: a stored history and one live run. */
import { createPinia, setActivePinia } from 'pinia'
import { runView, userTurn } from '../chat.fixtures'
import { createBackgroundTaskTracker } from '../runtime/background-tasks'
import { isRuntimeRunStreaming } from '../runtime/run-status'
import { runOwnsTurn } from '../runtime/runtime-projection'
import { applyRunPatch } from '../runtime/run-patch'
import { transcriptForRun } from '../runtime/run-transcript'
import { createTranscriptController, type TranscriptDeps } from './transcript'
import type { ChatMessage, RunView, RuntimeDelta, RuntimeTranscript, UIMessage, UITurn } from '../types'

export const BOT = 'bot'
export const SESSION = 'session'

/** A stored turn of the user. */
export const asked = (id: string, turn_id: string, turn_position: number, fields: Partial<UITurn> = {}) =>
  userTurn(turn_id, { id, turn_position, ...fields })

/** A stored reply. */
export const replied = (
  id: string,
  turn_id: string,
  turn_position: number,
  messages: UIMessage[] = [{ id: 0, type: 'text', content: `answer ${turn_id}` }],
): UITurn => ({
  id,
  turn_id,
  turn_position,
  role: 'assistant',
  timestamp: '2024-01-02T03:04:30.000Z',
  messages,
})

/** The stored turns of the exchanges from one position to another: "u1" and "a1", "u2" and "a2", and so on. */
export const exchanges = (from: number, to: number): UITurn[] =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index).flatMap((position) => [
    asked(`u${position}`, `turn${position}`, position),
    replied(`a${position}`, `turn${position}`, position),
  ])

/** One line per turn: its key and what it says. */
export const lines = (turns: readonly ChatMessage[]) =>
  turns.map((turn) => {
    if (turn.role === 'user') return `${turn.id}: ${turn.text}`
    if (turn.role === 'system') return `${turn.id}: ${turn.backgroundTask.status}`
    const blocks = turn.messages.map((block) => ('content' in block && block.content) || block.type)
    return `${turn.id}> ${blocks.join(' | ')}`
  })

export const keys = (turns: readonly ChatMessage[]) => turns.map(({ id }) => id)

export function openTranscript(deps: Partial<TranscriptDeps> = {}) {
  setActivePinia(createPinia())
  const stored: UITurn[] = []
  const failures: string[] = []
  let run: RunView | null = null
  let slice: RuntimeTranscript | undefined

  const transcript = createTranscriptController({
    currentBotId: BOT,
    sessionId: SESSION,
    ...createBackgroundTaskTracker(),
    bumpFsChangedAtIfFsMutation: () => {},
    // Copy every answer, as if it had come over the network.
    fetchMessages: async (_bot, _session, { limit = 30, beforeMessageId } = {}) => {
      const end = beforeMessageId ? stored.findIndex(({ id }) => id === beforeMessageId) : stored.length
      return structuredClone(stored.slice(Math.max(0, end - limit), end))
    },
    locateMessage: async () => ({ items: [] }),
    isSendPending: () => true,
    isTurnRuntimeOwned: (_session, turnId) => isRuntimeRunStreaming(run) && runOwnsTurn(run, turnId),
    historyRefreshToken: () => 0,
    reportApiError: (_failure, fallback) => failures.push(fallback),
    ...deps,
  })

  function follow(next: RunView | null) {
    run = next
    slice = transcriptForRun(run, slice)
    return transcript.applyRuntimeTranscript(slice)
  }

  return {
    transcript,
    /** The turns that the server has stored, oldest first. */
    stored,
    /** The failures that were shown to the user. */
    failures,
    startRun: (fields: Partial<RunView> = {}) => follow(runView(fields)),
    changeRun: (delta: RuntimeDelta) => follow(applyRunPatch(run, delta)),
    endRun: (status = 'completed') => follow(applyRunPatch(run, { run: { run_id: run?.run_id, status } })),
  }
}

/** A promise that the test settles. */
export function pendingAnswer<Value>() {
  let resolve!: (value: Value) => void
  let reject!: (failure: unknown) => void
  const promise = new Promise<Value>((onValue, onFailure) => {
    resolve = onValue
    reject = onFailure
  })
  return { promise, resolve, reject }
}
