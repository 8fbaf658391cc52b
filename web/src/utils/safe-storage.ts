import { parseJson } from './records'

/** Storage access that never throws: a storage that can't be used reads as empty, and a write to it is dropped. */
type Area = 'local' | 'session'

function storageOf(area: Area): Storage {
  return area === 'local' ? window.localStorage : window.sessionStorage
}

function warn(area: Area, operation: string, key: string, error: unknown) {
  console.warn(`[safe-storage] ${area}Storage.${operation} failed for "${key}"`, error)
}

function read(area: Area, key: string): string | null {
  try {
    return storageOf(area).getItem(key)
  } catch (error) {
    warn(area, 'get', key, error)
    return null
  }
}

let hasEnded = false

/** Call it when the page is about to go with its person: what it stores now would be the next person's. */
export function endStoring() {
  hasEnded = true
}

export const hasStoringEnded = () => hasEnded

function write(area: Area, key: string, value: string): boolean {
  if (hasEnded) return false
  try {
    storageOf(area).setItem(key, value)
    return true
  } catch (error) {
    warn(area, 'set', key, error)
    return false
  }
}

function remove(area: Area, key: string) {
  if (hasEnded) return
  try {
    storageOf(area).removeItem(key)
  } catch (error) {
    warn(area, 'remove', key, error)
  }
}

export function removeAllBut(area: Area, kept: ReadonlySet<string>) {
  try {
    for (const key of Object.keys(storageOf(area))) if (!kept.has(key)) remove(area, key)
  } catch (error) {
    warn(area, 'list', '*', error)
  }
}

export const safeLocalGet = (key: string) => read('local', key)
export const safeLocalSet = (key: string, value: string) => write('local', key, value)
export const safeLocalRemove = (key: string) => remove('local', key)
export const safeSessionGet = (key: string) => read('session', key)
export const safeSessionSet = (key: string, value: string) => write('session', key, value)
export const safeSessionRemove = (key: string) => remove('session', key)

/** Null when the key is missing or its text is damaged. */
export function readSessionJson(key: string): unknown {
  return parseJson(safeSessionGet(key)) ?? null
}
