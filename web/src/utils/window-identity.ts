/** Tells the windows of one browser profile apart, which of them are open, and what they let each other know. */
import { randomUUID } from './random-uuid'
import { safeSessionGet, safeSessionRemove, safeSessionSet } from './safe-storage'

const STORAGE_KEY = 'tavro:window-id'
const OPEN = 'window'

let ownId: string | undefined

const lockPrefix = (mark: string) => `tavro:${mark}:`

/** Marks a window by a lock, which the browser releases however the page ends, also in a crash. */
function holdMark(mark: string, id: string, end: Promise<void>) {
  navigator.locks
    ?.request(lockPrefix(mark) + id, { mode: 'shared' }, () => end)
    .catch((failure: unknown) => console.warn(`[window] could not be marked: ${mark}`, failure))
}

/** The ids of the windows with that mark. None without locks, as on a page that isn't served securely. */
export async function markedWindowIds(mark: string): Promise<string[]> {
  const prefix = lockPrefix(mark)
  try {
    const { held = [] } = (await navigator.locks?.query()) ?? {}
    return held.flatMap(({ name = '' }) => (name.startsWith(prefix) ? name.slice(prefix.length) : []))
  } catch (failure) {
    console.warn(`[window] windows could not be listed: ${mark}`, failure)
    return []
  }
}

/** The id of this window: the same after a reload, another one in a duplicated tab and after a restart. */
export function windowId(): string {
  if (ownId) return ownId
  const id = safeSessionGet(STORAGE_KEY) ?? randomUUID()
  ownId = id
  // The id is in session storage only between two pages, since a duplicated tab gets a copy of that storage.
  safeSessionRemove(STORAGE_KEY)
  window.addEventListener('pagehide', () => safeSessionSet(STORAGE_KEY, id))
  window.addEventListener('pageshow', () => safeSessionRemove(STORAGE_KEY))
  holdMark(OPEN, id, new Promise(() => {}))
  return id
}

/** The ids of the open windows, this one among them. */
export const openWindowIds = async (): Promise<ReadonlySet<string>> =>
  new Set([windowId(), ...(await markedWindowIds(OPEN))])

/** Lets the other windows know something of this one, until the returned function is called or the window is gone. */
export function markWindow(mark: string): () => void {
  let unmark = () => {}
  holdMark(mark, windowId(), new Promise<void>((resolve) => (unmark = resolve)))
  return unmark
}
