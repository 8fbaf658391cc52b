/**
 * Local storage for what must survive a crash. The browser may write it to the disk a minute late, so that a copy, which
 * is there within a second, makes up for what was lost.
 */
import { asRecord, isRecord, parseJson } from './records'
import { keepValue, readKeptValue } from './kept-values'
import { safeLocalGet, safeLocalRemove, safeLocalSet } from './safe-storage'

const COPIED_KEYS = [
  /** Whose the other values are. */
  'user',
  'chat-bot-id',
  'chat-bot-route',
  'chat-composer-choices',
  'pinned-bot-ids',
  'bot-order',
  'workspace-working-workdir',
  'tavro:workbench:v1',
  'tavro:chat:last-bots',
  'tavro.billing.open-orders',
  'tavro.billing.open-payments',
  'tavro.billing.open-setups',
]
const COPY = 'stored:'
/** The number of each value's latest write. It tells whether the storage or the copy is the newer one. */
const WRITES_KEY = 'tavro:stored-writes'

interface Copy {
  text: string | null
  write: number
}

const copyOf = (key: string) => {
  const copy = readKeptValue(COPY + key)
  return isRecord(copy) ? (copy as unknown as Copy) : undefined
}
const storedWrites = () => asRecord(parseJson(safeLocalGet(WRITES_KEY)))
const storedWrite = (key: string) => Number(storedWrites()[key]) || 0

/** False when the storage has refused the text. */
function put(key: string, text: string | null) {
  if (text !== null) return safeLocalSet(key, text)
  safeLocalRemove(key)
  return true
}

function putNumbered(key: string, { text, write }: Copy) {
  // The number comes last: the storage never seems newer than it is.
  if (put(key, text)) safeLocalSet(WRITES_KEY, JSON.stringify({ ...storedWrites(), [key]: write }))
}

/** Null removes the value. */
export function storeLocal(key: string, text: string | null) {
  if (!COPIED_KEYS.includes(key)) return void put(key, text)
  const former = copyOf(key)
  if (safeLocalGet(key) === text && former?.text === text) return
  const copy = { text, write: Math.max(storedWrite(key), former?.write ?? 0) + 1 }
  putNumbered(key, copy)
  keepValue(COPY + key, copy)
}

/** Call it before the stores read their values, and after the kept ones have been loaded. */
export function restoreLocalStorage() {
  for (const key of COPIED_KEYS) {
    const copy = copyOf(key)
    if (copy && copy.write > storedWrite(key)) putNumbered(key, copy)
  }
}
