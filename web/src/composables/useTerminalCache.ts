/** What terminals showed when their panes went away, so that they come back as they were left. */
interface Snapshot {
  data: string
  updatedAt: number
}

export const MAX_TERMINAL_SNAPSHOTS = 32

const snapshots = new Map<string, Snapshot>()

/**
 * The separator is part of the prefix, so clearing the bot `a1` doesn't touch the keys of `a12`.
 */
const botPrefix = (botId: string) => `${botId.trim()}::`
export const terminalCacheKey = (botId: string, tabId: string) => botPrefix(botId) + tabId.trim()

function writeTerminalSnapshot(key: string, data: string) {
  if (!key) return
  if (!data) return deleteTerminalSnapshot(key)
  snapshots.set(key, { data, updatedAt: Date.now() })
  // Writing an existing key keeps its old place in the map, so the order must come from the times.
  const oldestFirst = [...snapshots].toSorted(([, a], [, b]) => a.updatedAt - b.updatedAt)
  // The slice is empty up to 32 entries; with 33 it holds just the oldest.
  for (const [old] of oldestFirst.slice(0, -MAX_TERMINAL_SNAPSHOTS)) snapshots.delete(old)
}

function deleteTerminalSnapshot(key: string) {
  snapshots.delete(key)
}

function clearTerminalSnapshotsForBot(botId: string) {
  for (const key of snapshots.keys()) if (key.startsWith(botPrefix(botId))) snapshots.delete(key)
}

export const useTerminalCache = () => ({
  readTerminalSnapshot: (key: string) => snapshots.get(key)?.data,
  writeTerminalSnapshot,
  deleteTerminalSnapshot,
  clearTerminalSnapshotsForBot,
})
