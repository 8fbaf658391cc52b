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

function write(area: Area, key: string, value: string): boolean {
  try {
    storageOf(area).setItem(key, value)
    return true
  } catch (error) {
    warn(area, 'set', key, error)
    return false
  }
}

function remove(area: Area, key: string) {
  try {
    storageOf(area).removeItem(key)
  } catch (error) {
    warn(area, 'remove', key, error)
  }
}

export function safeLocalKeys(): string[] {
  try {
    return Object.keys(window.localStorage)
  } catch (error) {
    warn('local', 'list', '*', error)
    return []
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
