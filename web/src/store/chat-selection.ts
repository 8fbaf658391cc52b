import { defineStore } from 'pinia'
import { asList, isRecord, parseJson } from '@/utils/records'
import { useStoredValue } from '@/utils/stored-value'
import { useTabScopedStorage } from '@/utils/tab-scoped-storage'

interface LastBot {
  userId: string
  botId: string
}

const REMEMBERED_ACCOUNTS = 10

const idOrNone = (id: string | null | undefined) => id?.trim() || null

const isLastBot = (value: unknown): value is LastBot =>
  isRecord(value) && typeof value.userId === 'string' && typeof value.botId === 'string'

function readLastBots(stored: string | null): LastBot[] {
  return asList(parseJson(stored)).filter(isLastBot)
}

/**
 * The bot and the session that this window works with. Each window has its own; a fresh one starts with the bot that
 * some window chose last.
 */
export const useChatSelectionStore = defineStore('chat-selection', () => {
  const currentBotId = useTabScopedStorage<string | null>('chat-bot-id', null, { seed: true })
  /** Null means a new, empty chat. */
  const sessionId = useTabScopedStorage<string | null>('chat-session-id', null)
  const lastBots = useStoredValue('tavro:chat:last-bots', { read: readLastBots, write: JSON.stringify })

  currentBotId.value = idOrNone(currentBotId.value)
  sessionId.value = idOrNone(sessionId.value)

  function rememberBot(userId: string, botId: string) {
    const last = { userId: userId.trim(), botId: botId.trim() }
    if (!last.userId || !last.botId) return
    const [newest] = lastBots.value
    if (newest?.userId === last.userId && newest.botId === last.botId) return
    const others = lastBots.value.filter((entry) => entry.userId !== last.userId)
    lastBots.value = [last, ...others].slice(0, REMEMBERED_ACCOUNTS)
  }

  /** Opens the bot that the user chose last on this device, unless the window has one. */
  function restoreBot(userId: string) {
    const user = userId.trim()
    if (!user || currentBotId.value) return
    currentBotId.value = idOrNone(lastBots.value.find((entry) => entry.userId === user)?.botId)
  }

  function clear() {
    currentBotId.value = null
    sessionId.value = null
  }

  return { currentBotId, sessionId, rememberBot, restoreBot, clear }
})
