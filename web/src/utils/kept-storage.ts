/**
 * Local storage for what must survive a crash. The browser may write it to the disk a minute late, so that a copy, which
 * is there within a second, makes up for what was lost. The copy is of the whole: piece by piece, it could put the
 * values of two persons together.
 */
import { readLargeValue, writeLargeValue } from './large-values'
import { asRecord, isText } from './records'
import { withTimeLimit } from './time-limit'
import { safeLocalGet, safeLocalKeys, safeLocalRemove, safeLocalSet } from './safe-storage'

const COPY = 'stored'
/** When the storage was last changed. It tells whether the storage or the copy is the newer one. */
const CHANGED_AT = 'tavro:stored-at'
const COPY_DELAY_MS = 400
/** After a hang, the timer above is due before other windows' changes have arrived. The copy waits for them. */
const NEWS_DELAY_MS = 100
/** Some broken databases never answer, and the shell's copy of the preferences waits for this one. */
const READ_LIMIT_MS = 2000

let copyTimer: ReturnType<typeof setTimeout> | undefined

const numberIn = (text: unknown) => (Number.isSafeInteger(Number(text)) ? Number(text) : 0)

function put(key: string, text: string | null) {
  if (text === null) safeLocalRemove(key)
  else safeLocalSet(key, text)
}

let hasEnded = false

/** Call it when the page is about to go after a sign-out elsewhere: what it stores now would be the next person's. */
export function endStoring() {
  hasEnded = true
}

/** Null removes the value. */
export function storeLocal(key: string, text: string | null) {
  if (hasEnded || safeLocalGet(key) === text) return
  put(key, text)
  // The clock may have been put back since the last change.
  const now = Math.max(Date.now(), numberIn(safeLocalGet(CHANGED_AT)) + 1)
  safeLocalSet(CHANGED_AT, String(now))
  copyTimer ??= setTimeout(() => {
    copyTimer = setTimeout(copyLocalStorage, NEWS_DELAY_MS)
  }, COPY_DELAY_MS)
}

function copyLocalStorage() {
  if (copyTimer === undefined) return
  clearTimeout(copyTimer)
  copyTimer = undefined
  void writeLargeValue(COPY, Object.fromEntries(safeLocalKeys().map((key) => [key, safeLocalGet(key)])))
}

/** Await it before the stores read their values. */
export async function restoreLocalStorage() {
  window.addEventListener('pagehide', copyLocalStorage)
  const copy = asRecord(await withTimeLimit(READ_LIMIT_MS, () => readLargeValue(COPY)).catch(() => undefined))
  if (numberIn(copy[CHANGED_AT]) <= numberIn(safeLocalGet(CHANGED_AT))) return
  const textOf = (key: string) => (isText(copy[key]) ? copy[key] : null)
  const growth = (key: string) => (textOf(key)?.length ?? 0) - (safeLocalGet(key)?.length ?? 0)
  const keys = [...new Set([...safeLocalKeys(), ...Object.keys(copy)])]
  // What shrinks goes first: a full storage would refuse what grows, and keep the old value.
  for (const key of keys.sort((one, other) => growth(one) - growth(other))) {
    const text = textOf(key)
    put(key, text)
    // Values that were read before this, such as `currentTeamId`, follow the event.
    const { localStorage: storageArea } = window
    window.dispatchEvent(new StorageEvent('storage', { key, newValue: text, storageArea }))
  }
}
