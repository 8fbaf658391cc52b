/** Tells the windows of one browser profile apart, and which of them are open. */
import { randomUUID } from './random-uuid'
import { safeSessionGet, safeSessionRemove, safeSessionSet } from './safe-storage'

const STORAGE_KEY = 'tavro:window-id'
const LOCK_PREFIX = 'tavro:window:'

let ownId: string | undefined

/** The id of this window: the same after a reload, another one in a duplicated tab and after a restart. */
export function windowId(): string {
  if (ownId) return ownId
  const id = safeSessionGet(STORAGE_KEY) ?? randomUUID()
  ownId = id
  // The id is in session storage only between two pages, since a duplicated tab gets a copy of that storage.
  safeSessionRemove(STORAGE_KEY)
  window.addEventListener('pagehide', () => safeSessionSet(STORAGE_KEY, id))
  window.addEventListener('pageshow', () => safeSessionRemove(STORAGE_KEY))
  // The browser releases the lock however the page ends, also in a crash.
  navigator.locks
    ?.request(LOCK_PREFIX + id, { mode: 'shared' }, () => new Promise(() => {}))
    .catch((failure: unknown) => console.warn('[window] could not be marked as open', failure))
  return id
}

/** The ids of the open windows. Without locks, as on a page that isn't served securely, only this one counts. */
export async function openWindowIds(): Promise<ReadonlySet<string>> {
  const ids = new Set([windowId()])
  try {
    for (const { name = '' } of (await navigator.locks?.query())?.held ?? []) {
      if (name.startsWith(LOCK_PREFIX)) ids.add(name.slice(LOCK_PREFIX.length))
    }
  } catch (failure) {
    console.warn('[window] open windows could not be listed', failure)
  }
  return ids
}

const markOf = (mark: string) => `tavro:${mark}:`

/** Lets the other windows know something of this one, until the returned function is called or the window is gone. */
export function markWindow(mark: string): () => void {
  let unmark = () => {}
  const untilUnmarked = new Promise<void>((resolve) => (unmark = resolve))
  navigator.locks
    ?.request(markOf(mark) + windowId(), { mode: 'shared' }, () => untilUnmarked)
    .catch((failure: unknown) => console.warn('[window] could not be marked', failure))
  return unmark
}

export async function isOtherWindowMarked(mark: string): Promise<boolean> {
  const { held = [] } = (await navigator.locks?.query().catch(() => undefined)) ?? {}
  const own = markOf(mark) + windowId()
  return held.some(({ name = '' }) => name.startsWith(markOf(mark)) && name !== own)
}
