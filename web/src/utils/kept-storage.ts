/**
 * Local storage for what must survive a crash. The browser may write it to the disk a minute late, so that a copy, which
 * is there within a second, makes up for what was lost.
 */
import { isText } from './records'
import { keepValue, readKeptValue } from './kept-values'
import { safeLocalRemove, safeLocalSet, safeSessionGet, safeSessionSet } from './safe-storage'
import { openWindowIds } from './window-identity'

const COPIED_KEYS = [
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
/** In session storage, which outlives a reload but no restart. */
const STARTED_KEY = 'tavro:started'

const write = (key: string, text: string | null) =>
  text === null ? safeLocalRemove(key) : safeLocalSet(key, text)

/** Null removes the value. */
export function storeLocal(key: string, text: string | null) {
  write(key, text)
  if (COPIED_KEYS.includes(key) && readKeptValue(COPY + key) !== text) keepValue(COPY + key, text)
}

/** Call it before the stores read their values, and after the kept ones have been loaded. */
export async function restoreLocalStorage() {
  // Only the first page after a start can find the storage older than its copy.
  if (safeSessionGet(STARTED_KEY)) return
  safeSessionSet(STARTED_KEY, '1')
  if ((await openWindowIds()).size > 1) return
  for (const key of COPIED_KEYS) {
    const copy = readKeptValue(COPY + key)
    if (copy === null || isText(copy)) write(key, copy)
  }
}
