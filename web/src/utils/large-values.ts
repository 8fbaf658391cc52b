/** Keeps values that are too large for local storage. Like `safe-storage` it never fails: trouble reads as empty. */
const DATABASE = 'tavro-large-values'
const STORE = 'values'

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE)
    request.addEventListener('upgradeneeded', () => request.result.createObjectStore(STORE))
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error))
  })
}

async function withStore(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest) {
  if (typeof indexedDB === 'undefined') return undefined
  try {
    const database = await open()
    const transaction = database.transaction(STORE, mode)
    const request = ask(transaction.objectStore(STORE))
    // It closes when the transaction is over; left open, it would block the deletion at a sign-out.
    database.close()
    return await new Promise<unknown>((resolve, reject) => {
      transaction.addEventListener('complete', () => resolve(request.result))
      transaction.addEventListener('abort', () => reject(transaction.error))
    })
  } catch (failure) {
    console.warn('[large-values] storage failed', failure)
    return undefined
  }
}

export const readLargeValue = (key: string) => withStore('readonly', (store) => store.get(key))

/** `undefined` removes the value. */
export async function writeLargeValue(key: string, value: unknown) {
  await withStore('readwrite', (store) => (value === undefined ? store.delete(key) : store.put(value, key)))
}

export function clearLargeValues() {
  try {
    globalThis.indexedDB?.deleteDatabase(DATABASE)
  } catch (failure) {
    console.warn('[large-values] could not be cleared', failure)
  }
}
