import { setMaxListeners } from 'node:events'
import { type Slices, Snapshot } from './snapshot'
import { Topics } from './topics'

export interface StateOptions {
  /** Folder that holds the bots' workspaces as real files, one folder per bot. */
  files: string
  /** Password of every seeded user. */
  password: string
  /** File that keeps the named slices from one start to the next; without one, every start has the seed. */
  snapshot?: string
  /** Plays the people outside the team, such as the support staff. Tests play them by commands instead. */
  playsOutsiders?: boolean
  log: (line: string) => void
}

const SAVE_DELAY_MS = 1000

function start() {
  const up = new AbortController()
  // All work under way listens to this signal, so the number of listeners has no useful limit.
  setMaxListeners(0, up.signal)
  return up
}

/** Everything one running server remembers. Families keep their part in a slice of their own. */
export class State {
  readonly #slices: Slices = new Map()
  readonly #liveSlices = new Map<symbol, unknown>()
  /** Slices of the snapshot that have not been used since this start. */
  readonly #stored: Slices
  #snapshot: Snapshot | undefined
  #saveTimer: NodeJS.Timeout | undefined
  readonly topics = new Topics()
  #up = start()

  constructor(readonly options: StateOptions) {
    this.#snapshot = options.snapshot ? new Snapshot(options.snapshot, options.log) : undefined
    this.#stored = this.#snapshot?.read() ?? new Map()
  }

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
      this.#saveSoon()
    }, ms)
    uptime.addEventListener('abort', forget)
  }

  /** Ends what still goes on, and writes the snapshot a last time. */
  close() {
    this.restart()
    this.#save()
    this.#snapshot = undefined
  }

  slice<T>(name: string, seed: (state: State) => T, { onRestore }: SliceOptions<T> = {}): T {
    if (this.#stored.has(name)) {
      this.#slices.set(name, this.#stored.get(name))
      this.#stored.delete(name)
      onRestore?.(this.#slices.get(name) as T, this)
    }
    if (!this.#slices.has(name)) this.#slices.set(name, seed(this))
    // Slices are changed in place, so every use may be a change.
    this.#saveSoon()
    return this.#slices.get(name) as T
  }

  liveSlice<T>(owner: symbol, seed: (state: State) => T): T {
    if (!this.#liveSlices.has(owner)) this.#liveSlices.set(owner, seed(this))
    return this.#liveSlices.get(owner) as T
  }

  #saveSoon() {
    if (this.#snapshot) this.#saveTimer ??= setTimeout(() => this.#save(), SAVE_DELAY_MS).unref()
  }

  #save() {
    clearTimeout(this.#saveTimer)
    this.#saveTimer = undefined
    this.#snapshot?.write(new Map([...this.#stored, ...this.#slices]))
  }

  /** Forgets every change, so that the next reader of a slice finds its seed again. */
  reseed() {
    this.restart()
    this.#slices.clear()
    this.#liveSlices.clear()
    this.#stored.clear()
  }

  /** Sends an event to every stream that listens to the topic. */
  publish(topic: string, event: object) {
    this.topics.publish(topic, event)
    this.#saveSoon()
  }

  log(line: string) {
    this.options.log(line)
  }
}

export interface SliceOptions<T> {
  /** Runs once on a slice that comes from the snapshot: the place to settle work that the last process left half done. */
  onRestore?: (value: T, state: State) => void
}

const sliceNames = new Set<string>()

/**
 * Declares a part of the state that is kept over a restart: `const schedules = slice('schedules', seedSchedules)`, read
 * and changed as `schedules(state)`. It holds plain data only (records, lists, Map, Set, Buffer), and names what other
 * slices hold by id. The seed runs at the first use and may read other slices. Give it a new name when its shape
 * changes: it then starts from its seed.
 */
export function slice<T>(
  name: string,
  seed: (state: State) => T,
  options?: SliceOptions<T>,
): (state: State) => T {
  if (sliceNames.has(name)) throw new Error(`two slices are named "${name}"`)
  sliceNames.add(name)
  return (state) => state.slice(name, seed, options)
}

/** A part of the state that ends with the process: runs, sockets, timers, child processes, one-time codes. */
export function liveSlice<T>(seed: (state: State) => T): (state: State) => T {
  const owner = Symbol()
  return (state) => state.liveSlice(owner, seed)
}
