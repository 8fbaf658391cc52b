/** The latest small picture of each desktop, by its tab and by its display session. In memory only. */
import { defineStore } from 'pinia'
import { onScopeDispose, shallowRef } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'

export interface DisplaySnapshotEvent {
  tabId: string
  sessionId?: string
  dataUrl: string
}

export interface DisplaySnapshot extends DisplaySnapshotEvent {
  botId: string
  updatedAt: number
}

const keyOf = (botId: string, id: string) => `${botId}:${id}`

export const useDisplaySnapshotsStore = defineStore('display-snapshots', () => {
  const snapshots = shallowRef<ReadonlyMap<string, DisplaySnapshot>>(new Map())

  function upsert(rawBotId: string, { tabId, sessionId, dataUrl }: DisplaySnapshotEvent) {
    const botId = rawBotId.trim()
    if (!botId || !tabId || !dataUrl) return
    const snapshot = { botId, tabId, sessionId, dataUrl, updatedAt: Date.now() }
    const next = new Map(snapshots.value).set(keyOf(botId, tabId), snapshot)
    if (sessionId) next.set(keyOf(botId, sessionId), snapshot)
    snapshots.value = next
  }

  /** Finds a picture by the id of a tab or of a session. */
  const find = (botId: string, id: string) => (id ? snapshots.value.get(keyOf(botId, id)) : undefined)

  function clear() {
    snapshots.value = new Map()
  }
  onScopeDispose(onAuthSessionCleared(clear))

  return { upsert, find, clear }
})
