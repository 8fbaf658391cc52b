/** Keeps one link per bot, however many panes show its desktop. */
import { type MaybeRefOrGetter, onScopeDispose, toValue, watch } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { BotDisplayConnection, HIDDEN_RELEASE_DELAY_MS } from './bot-display-connection'

interface Entry {
  connection: BotDisplayConnection
  consumers: number
  retentionTimer?: ReturnType<typeof setTimeout>
}

const registry = new Map<string, Entry>()

onAuthSessionCleared(() => {
  for (const { connection, retentionTimer } of registry.values()) {
    clearTimeout(retentionTimer)
    connection.dispose()
  }
  registry.clear()
})

/** Keeps the entry as long as the link itself, for a pane that comes back. */
function forgetLater(botId: string, entry: Entry) {
  entry.retentionTimer = setTimeout(() => registry.delete(botId), HIDDEN_RELEASE_DELAY_MS)
}

/** The caller counts as a viewer while `visible` holds, until its scope ends. */
export function useBotDisplayConnection(botId: string, visible: MaybeRefOrGetter<boolean> = true) {
  const entry = registry.get(botId) ?? { connection: new BotDisplayConnection(botId), consumers: 0 }
  registry.set(botId, entry)
  clearTimeout(entry.retentionTimer)
  entry.consumers += 1
  const { connection } = entry

  watch(
    () => toValue(visible),
    (isViewing, _wasViewing, onCleanup) => {
      if (!isViewing) return
      connection.addRef()
      onCleanup(() => connection.removeRef())
      void connection.acquireConnection()
    },
    { immediate: true, flush: 'post' },
  )

  onScopeDispose(() => {
    entry.consumers -= 1
    if (entry.consumers > 0 || registry.get(botId) !== entry) return
    forgetLater(botId, entry)
  })

  return connection
}
