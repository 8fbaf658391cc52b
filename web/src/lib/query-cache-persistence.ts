/**
 * Stores the query cache, without secrets, so that a start has something to draw before the first answer.
 * What is restored is marked stale and refetched on use. An earlier build may have saved it: give a query whose data
 * changes its shape another key.
 */
import {
  type EntryKey,
  hydrateQueryCache,
  type PiniaColadaPlugin,
  type QueryCache,
  serializeQueryCache,
} from '@pinia/colada'
import { readLargeValue, writeLargeValue } from '@/utils/large-values'
import { asText } from '@/utils/records'

export const QUERY_CACHE_STORAGE_KEY = 'tavro:query-cache'
const SAVE_TO_DISK_DEBOUNCE_MS = 1000

/** The first key of queries that aren't saved, since they are volatile, large or hold credentials. */
export const EXCLUDED_QUERY_KEY_HEADS = new Set([
  'remote-runtimes',
  'session-status',
  'bot-workspace-targets',
  'computer-access-grants',
  'bot-hooks-config',
  'container-fs-text',
  'context-lifecycle',
  'announcement-inbox',
  'support',
  'bot-settings',
  'bot-agents',
  'runtime-controls',
  'runtime-goal',
  'search-providers',
  'fetch-providers',
  'search-providers-meta',
  'fetch-providers-meta',
  'bot-channels',
  'provider-templates',
  'bot-schedules',
  'acp-agent-offer',
  // Forms write these back whole, so a copy without its secrets would erase them.
  ...['speech', 'transcription', 'video'].flatMap((domain) => [
    `${domain}-provider-detail`,
    `${domain}-provider-models`,
  ]),
])

const SECRET_FIELD_PATTERN =
  /(^|_)(api_?key|(access|app|auth|setup|signing|encryption|private)_?key|(auth_?)?token|password|passwd|credentials?|authorization|bearer)$|(^|_)secret(_|$)/
/** Form descriptions: their keys sound like secrets, but their values are none. */
const SCHEMA_SUBTREE_KEYS = new Set(['config_schema', 'user_config_schema', 'credential_fields'])
/** Free-form maps whose values are often credentials under harmless names. */
const OPAQUE_VALUE_KEYS = new Set(['headers', 'env'])

let savedCopy: unknown
let activeCache: QueryCache | undefined
let saveTimer: ReturnType<typeof setTimeout> | undefined
let saveAgain = false
let isPaused = false
let settleRestored: () => void
const restored = new Promise<void>((resolve) => {
  settleRestored = resolve
})

export const whenQueryCacheRestored = () => restored

/** Reads the saved copy. Call it before the plugin is installed, which then restores the copy at once. */
export async function readSavedQueryCache() {
  savedCopy = await readLargeValue(QUERY_CACHE_STORAGE_KEY)
}

export function createQueryCachePersistencePlugin(): PiniaColadaPlugin {
  return ({ queryCache }) => {
    activeCache = queryCache
    restore(queryCache)
    settleRestored()
    // Leave out what is never saved: a poll of it would have the rest written again and again.
    queryCache.$onAction((action) => {
      if (action.name === 'setEntryState' || action.name === 'remove') {
        if (!isExcluded(action.args[0].key)) action.after(scheduleSave)
      } else if (action.name === 'setQueryData') {
        if (!isExcluded(action.args[0])) action.after(scheduleSave)
      }
    })
  }
}

function restore(queryCache: QueryCache) {
  try {
    hydrateQueryCache(queryCache, JSON.parse(asText(savedCopy)))
    savedCopy = undefined
    for (const entry of queryCache.getEntries()) queryCache.invalidate(entry)
  } catch {
    // A copy that can't be read restores nothing; the next save replaces it.
  }
}

function scheduleSave() {
  if (!activeCache || isPaused) return
  if (saveTimer !== undefined) {
    saveAgain = true
    return
  }
  saveTimer = setTimeout(() => {
    saveTimer = undefined
    if (activeCache) saveQueryCacheToDiskNow(activeCache)
    if (!saveAgain) return
    saveAgain = false
    scheduleSave()
  }, SAVE_TO_DISK_DEBOUNCE_MS)
}

export function saveQueryCacheToDiskNow(queryCache: QueryCache) {
  if (isPaused) return
  const copy = displaySafeCopy(queryCache)
  void store(Object.keys(copy).length === 0 ? undefined : JSON.stringify(copy))
}

async function store(copy: string | undefined) {
  if (await writeLargeValue(QUERY_CACHE_STORAGE_KEY, copy)) return
  isPaused = true
  console.warn('[query-cache] storage failed; persistence paused for this page session')
}

function isExcluded([head]: EntryKey) {
  return typeof head === 'string' && EXCLUDED_QUERY_KEY_HEADS.has(head)
}

function displaySafeCopy(queryCache: QueryCache): Record<string, unknown[]> {
  const serialized = serializeQueryCache(queryCache)
  const copy: Record<string, unknown[]> = {}
  for (const entry of queryCache.getEntries({ status: 'success' })) {
    if (isExcluded(entry.key)) continue
    const [data, ...rest] = serialized[entry.keyHash] ?? []
    copy[entry.keyHash] = [deepStripSecrets(data), ...rest]
  }
  return copy
}

export function isSecretField(name: string): boolean {
  return SECRET_FIELD_PATTERN.test(name.replace(/([a-z0-9])([A-Z])/g, '$1_$2').toLowerCase())
}

export function deepStripSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(deepStripSecrets)
  if (typeof value !== 'object' || value === null) return value
  const safe: Record<string, unknown> = {}
  for (const [name, field] of Object.entries(value)) {
    if (isSecretField(name)) continue
    if (SCHEMA_SUBTREE_KEYS.has(name)) safe[name] = field
    else if (OPAQUE_VALUE_KEYS.has(name)) safe[name] = withoutValues(field)
    else safe[name] = deepStripSecrets(field)
  }
  return safe
}

function withoutValues(field: unknown): unknown {
  if (Array.isArray(field)) return []
  return typeof field === 'object' && field !== null ? {} : null
}

export const removeQueryCacheFromDisk = () => void writeLargeValue(QUERY_CACHE_STORAGE_KEY, undefined)

/** Cancels a scheduled save. Call it before the saved copy is dropped, or the save would write it again. */
export function cancelPendingQueryCacheSave() {
  clearTimeout(saveTimer)
  saveTimer = undefined
  saveAgain = false
  isPaused = false
}

/** Clears the cache on disk and in memory: what one account saw is never shown to the next. */
export function clearQueryCache() {
  for (const entry of activeCache?.getEntries() ?? []) {
    activeCache!.cancel(entry)
    activeCache!.remove(entry)
  }
  cancelPendingQueryCacheSave()
  removeQueryCacheFromDisk()
}
