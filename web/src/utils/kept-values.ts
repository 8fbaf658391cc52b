/**
 * Keeps what the user has typed and not sent or saved, and what else a crash must not take. It is on the disk within
 * a second, and is read without waiting, since a copy is in memory. Each value has a key of its own, so that two
 * windows never write over each other's.
 */
import { clearLargeValues, readLargeValues, writeLargeValues } from './large-values'
import { plainCopy } from './records'
import { withTimeLimit } from './time-limit'

const PREFIX = 'kept:'
/** Typing makes many changes; one write takes them all. */
const WRITE_DELAY_MS = 500
/** Refused writes are tried again, since a full disk may have room again while nobody types. */
const RETRY_MS = 5000
/** A write that takes longer has failed: some broken databases never answer. */
const WRITE_LIMIT_MS = 10_000

const values = new Map<string, unknown>()
const unwritten = new Set<string>()
let writeTimer: ReturnType<typeof setTimeout> | undefined
let retryTimer: ReturnType<typeof setTimeout> | undefined
let otherWindows: BroadcastChannel | undefined
let refusals = 0
let tellRefused = () => {}
let tellCleared = () => {}

function take(key: string, value: unknown) {
  if (value === undefined) values.delete(key)
  else values.set(key, value)
}

/** `onRefused` is called once, when what is typed doesn't reach the disk and the next try has failed too. */
export function onKeptValuesRefused(onRefused: () => void) {
  tellRefused = onRefused
}

/** `onCleared` is called when another window has removed all values. */
export function onKeptValuesCleared(onCleared: () => void) {
  tellCleared = onCleared
}

/** Await it before anything is read. */
export async function loadKeptValues() {
  if (typeof indexedDB === 'undefined') return
  otherWindows = new BroadcastChannel('tavro:kept-values')
  otherWindows.addEventListener('message', ({ data }: MessageEvent<[string, unknown][] | 'cleared'>) => {
    if (data !== 'cleared') return data.forEach(([key, value]) => take(key, value))
    forget()
    tellCleared()
  })
  window.addEventListener('pagehide', write)
  for (const [prefixed, value] of await readLargeValues(PREFIX)) {
    const key = prefixed.slice(PREFIX.length)
    // The page may have started without waiting: keep what the user has typed since.
    if (!values.has(key)) take(key, value)
  }
}

function write() {
  clearTimeout(writeTimer)
  writeTimer = undefined
  if (unwritten.size === 0) return
  const changes = [...unwritten].map((key): [string, unknown] => [key, values.get(key)])
  unwritten.clear()
  otherWindows?.postMessage(changes)
  void store(changes)
}

async function store(changes: [string, unknown][]) {
  const prefixed = changes.map(([key, value]): [string, unknown] => [PREFIX + key, value])
  const isWritten = await withTimeLimit(WRITE_LIMIT_MS, () => writeLargeValues(prefixed)).catch(() => false)
  refusals = isWritten ? 0 : refusals + 1
  if (isWritten) return
  for (const [key] of changes) unwritten.add(key)
  clearTimeout(retryTimer)
  retryTimer = setTimeout(write, RETRY_MS)
  if (refusals < 2) return
  tellRefused()
  tellRefused = () => {}
}

export const readKeptValue = (key: string) => values.get(key)

/** The values whose keys begin with the prefix. */
export const keptValues = (prefix: string) =>
  [...values].filter(([key]) => key.startsWith(prefix)).map(([, value]) => value)

/** `undefined` removes the value. Call it before `pagehide`: a listener of one's own comes after the last write. */
export function keepValue(key: string, value: unknown) {
  if (value === undefined && !values.has(key)) return
  take(key, plainCopy(value))
  unwritten.add(key)
  // Write a removal at once, so that the value doesn't come back, in another window either.
  if (value === undefined) write()
  else writeTimer ??= setTimeout(write, WRITE_DELAY_MS)
}

function forget() {
  clearTimeout(writeTimer)
  writeTimer = undefined
  unwritten.clear()
  values.clear()
}

/** Removes the large values too: they are in the same database. */
export function clearKeptValues() {
  forget()
  otherWindows?.postMessage('cleared')
  clearLargeValues()
}
