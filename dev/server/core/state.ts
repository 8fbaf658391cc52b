import { setMaxListeners } from 'node:events'
import { Topics } from './topics'

export interface StateOptions {
  /** Folder that holds the bots' workspaces as real files, one folder per bot. */
  files: string
  /** Password of every seeded user. */
  password: string
  /** File that keeps who is signed in over a restart; forgotten without one. */
  sessions?: string
  log: (line: string) => void
}

function start() {
  const up = new AbortController()
  // Everything that goes on at the same time listens, and nobody knows how much that is.
  setMaxListeners(0, up.signal)
  return up
}

/** Everything one running server remembers. Families keep their part in a slice of their own. */
export class State {
  readonly #slices = new Map<string | symbol, unknown>()
  readonly topics = new Topics()
  #up = start()

  constructor(readonly options: StateOptions) {}

  /** Aborts when the server restarts, is seeded anew or closes: whatever was still going on ends there. */
  get uptime(): AbortSignal {
    return this.#up.signal
  }

  restart() {
    const stopped = this.#up
    this.#up = start()
    stopped.abort()
  }

  /** Does something later, unless the server has restarted by then. */
  after(ms: number, work: () => void) {
    const { uptime } = this
    const forget = () => clearTimeout(timer)
    const timer = setTimeout(() => {
      uptime.removeEventListener('abort', forget)
      work()
    }, ms)
    uptime.addEventListener('abort', forget)
  }

  slice<T>(owner: string | symbol, seed: (state: State) => T): T {
    if (!this.#slices.has(owner)) this.#slices.set(owner, seed(this))
    return this.#slices.get(owner) as T
  }

  /** Forgets every change, so that the next reader of a slice finds its seed again. */
  reseed() {
    this.restart()
    this.#slices.clear()
  }

  /** Sends an event to every stream that listens to the topic. */
  publish(topic: string, event: object) {
    this.topics.publish(topic, event)
  }

  log(line: string) {
    this.options.log(line)
  }
}

/**
 * Declares a part of the state that is kept over a restart: `const schedules = slice('schedules', seedSchedules)`, read
 * and changed as `schedules(state)`. It holds plain data only (records, lists, Map, Set, Buffer), and names what other
 * slices hold by id. The seed runs at the first use and may read other slices.
 */
export function slice<T>(name: string, seed: (state: State) => T): (state: State) => T {
  return (state) => state.slice(name, seed)
}

/** A part of the state that ends with the process: runs, sockets, timers, child processes, one-time codes. */
export function liveSlice<T>(seed: (state: State) => T): (state: State) => T {
  const owner = Symbol()
  return (state) => state.slice(owner, seed)
}
