/**
 * The page's own database. It takes values that are too large for local storage, and has a value on the disk at once,
 * where local storage may take a minute. Like `safe-storage` it never fails: trouble reads as empty.
 */
import { hasStoringEnded } from './safe-storage'

const DATABASE = 'tavro-large-values'
const STORE = 'values'

/** The database stays open, since a page that is being left has no time to open it. */
let database: IDBDatabase | undefined

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE)
    request.addEventListener('upgradeneeded', () => request.result.createObjectStore(STORE))
    request.addEventListener('error', () => reject(request.error))
    request.addEventListener('success', () => {
      const opened = request.result
      const forget = () => {
        if (database === opened) database = undefined
      }
      // An open database would block a deletion by another window.
      opened.addEventListener('versionchange', () => {
        opened.close()
        forget()
      })
      opened.addEventListener('close', forget)
      database = opened
      resolve(opened)
    })
  })
}

/** Runs `ask` in a transaction of its own. Undefined after a failure. */
async function withStore<Result>(
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => () => Result,
): Promise<Result | undefined> {
  if (typeof indexedDB === 'undefined') return undefined
  try {
    const transaction = (database ?? (await open())).transaction(STORE, mode, { durability: 'strict' })
    const answer = ask(transaction.objectStore(STORE))
    // Otherwise the commit waits for the page, which may be gone by then. A read that is committed may end before a
    // large value has arrived.
    if (mode === 'readwrite') transaction.commit()
    return await new Promise((resolve, reject) => {
      transaction.addEventListener('complete', () => resolve(answer()))
      transaction.addEventListener('abort', () => reject(transaction.error))
    })
  } catch (failure) {
    console.warn('[large-values] storage failed', failure)
    return undefined
  }
}

export const readLargeValue = (key: string) =>
  withStore<unknown>('readonly', (store) => {
    const request = store.get(key)
    return () => request.result
  })

/** The keys that begin with the prefix, and their values. */
export async function readLargeValues(prefix: string): Promise<[key: string, value: unknown][]> {
  const found = await withStore('readonly', (store) => {
    const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`)
    const [keys, values] = [store.getAllKeys(range), store.getAll(range)]
    return () => keys.result.map((key, index): [string, unknown] => [String(key), values.result[index]])
  })
  return found ?? []
}

/** Writes the values; `undefined` removes one. Resolves to whether all of them are on the disk. */
export async function writeLargeValues(values: Iterable<readonly [key: string, value: unknown]>) {
  if (hasStoringEnded()) return false
  const isWritten = await withStore('readwrite', (store) => {
    for (const [key, value] of values) {
      if (value === undefined) store.delete(key)
      else store.put(value, key)
    }
    return () => true
  })
  return isWritten === true
}

export const writeLargeValue = (key: string, value: unknown) => writeLargeValues([[key, value]])

export function clearLargeValues() {
  if (typeof indexedDB === 'undefined') return
  database?.close()
  database = undefined
  indexedDB.deleteDatabase(DATABASE)
}
