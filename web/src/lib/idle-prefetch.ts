/** Loads chunks ahead of need: in idle time, one at a time, and only once the first screen has settled. */
import { isInMotion } from './page-motion'

type Loader = () => Promise<unknown>

const IDLE_TIMEOUT_MS = 3000
const IDLE_FALLBACK_MS = 2000
const MOTION_RETRY_MS = 500

const first: Loader[] = []
const later: Loader[] = []
let warming = false
let hold: Promise<unknown> = Promise.resolve()

/** Holds all prefetching back. Call it before anything is queued: a queue that has started does not wait any more. */
export function holdPrefetchUntil(until: Promise<unknown>) {
  hold = until.catch(() => {})
}

export const prefetchInIdle = (loaders: readonly Loader[]) => queue(first, loaders)
/** Loads these when nothing else is queued. */
export const prefetchLater = (loaders: readonly Loader[]) => queue(later, loaders)

function queue(list: Loader[], loaders: readonly Loader[]) {
  const here = globalThis.navigator as (Navigator & { connection?: { saveData?: boolean } }) | undefined
  if (!here || here.connection?.saveData) return
  list.push(...loaders)
  if (warming) return
  warming = true
  void hold.then(inIdle)
}

function inIdle() {
  if (typeof requestIdleCallback === 'function') requestIdleCallback(loadNext, { timeout: IDLE_TIMEOUT_MS })
  else setTimeout(loadNext, IDLE_FALLBACK_MS)
}

function loadNext() {
  // Wait while the page moves: the gap between two frames counts as idle, but a chunk and its styles take longer.
  if (isInMotion()) {
    setTimeout(inIdle, MOTION_RETRY_MS)
    return
  }
  const load = first.shift() ?? later.shift()
  if (!load) {
    warming = false
    return
  }
  // A chunk that fails here is loaded again when it is needed.
  load().then(inIdle, inIdle)
}

/** Settles once no resource has finished loading for `quietMs`, or after `maxMs`. */
export function whenNetworkQuiet(quietMs = 1000, maxMs = 10_000): Promise<void> {
  return new Promise((resolve) => {
    let observer: PerformanceObserver | undefined
    const finish = () => {
      observer?.disconnect()
      clearTimeout(quiet)
      clearTimeout(longest)
      resolve()
    }
    let quiet = setTimeout(finish, quietMs)
    const longest = setTimeout(finish, maxMs)
    if (typeof PerformanceObserver === 'undefined') return
    observer = new PerformanceObserver(() => {
      clearTimeout(quiet)
      quiet = setTimeout(finish, quietMs)
    })
    observer.observe({ type: 'resource' })
  })
}
