import { randomUUID } from 'node:crypto'
import type { ChatServerFrame, RunView, RuntimeDelta } from '@/store/chat/types'
import { liveSlice, type State } from '../core/state'

/** A connection that follows a session. */
export interface Follower {
  /** False when the connection can't keep up. It is then told that it missed something. */
  send: (frame: string) => boolean
  cut: () => void
}

/** The current run of one session. Its changes are numbered, and sent to every follower. */
export class LiveSession {
  /** The latest run; it stays here after its end, until the next one begins. */
  run: RunView | null = null
  readonly followers = new Set<Follower>()
  #epoch = ''
  #seq = 0

  #uptime: AbortSignal | undefined

  constructor(
    readonly botId: string,
    readonly sessionId: string,
  ) {}

  follow(follower: Follower) {
    this.followers.add(follower)
    follower.send(this.#snapshot())
  }

  /** Sends a change of `run` to all followers. */
  publish(delta: RuntimeDelta) {
    this.#seq++
    const frame = this.#frame({ type: 'runtime_delta', delta })
    for (const follower of this.followers) {
      if (follower.send(frame)) continue
      this.followers.delete(follower)
      follower.send(JSON.stringify({ type: 'runtime_dropped', session_id: this.sessionId }))
    }
  }

  /** Begins a new epoch after a restart, since followers can't go on from their former numbers. */
  renumber({ uptime }: State) {
    if (this.#uptime === uptime) return
    this.#uptime = uptime
    this.#epoch = randomUUID()
    this.#seq = 0
  }

  #snapshot() {
    const snapshot = { bot_id: this.botId, current_run_view: this.run }
    return this.#frame({ type: 'runtime_snapshot', snapshot })
  }

  #frame(content: Partial<ChatServerFrame>) {
    return JSON.stringify({ session_id: this.sessionId, epoch: this.#epoch, seq: this.#seq, ...content })
  }
}

const liveSessions = liveSlice(() => new Map<string, LiveSession>())

export function liveSession(state: State, botId: string, sessionId: string): LiveSession {
  const live = liveSessions(state).get(sessionId) ?? new LiveSession(botId, sessionId)
  liveSessions(state).set(sessionId, live)
  live.renumber(state)
  return live
}
