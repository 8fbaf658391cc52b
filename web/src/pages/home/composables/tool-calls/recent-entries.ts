/** A map that holds the entries written last, and forgets the oldest beyond its size. */
export function createRecentEntries<Value>(maximum: number) {
  const entries = new Map<string, Value>()
  return {
    get: (key: string) => entries.get(key),
    delete: (key: string) => void entries.delete(key),
    set(key: string, value: Value) {
      entries.delete(key)
      entries.set(key, value)
      for (const oldest of entries.keys()) {
        if (entries.size <= maximum) break
        entries.delete(oldest)
      }
    },
  }
}
