import { type ShallowRef, shallowRef } from 'vue'
import { isPendingBot } from '../chat-list.normalize'
import type { ChatApi } from './limited-reads'
import type { BotRecord, ChatSelection, UserScopeGeneration } from './types'

export interface ChatBotsDeps {
  selection: Pick<ChatSelection, 'currentBotId'>
  api: Pick<ChatApi, 'fetchBots'>
  userScopeGeneration: UserScopeGeneration
  selectBot: (botId: string) => Promise<void>
  /** Drops the loaded chats of a deleted bot. */
  forgetChats: (botId: string) => void
}

export interface ChatBots {
  readonly bots: Readonly<ShallowRef<readonly BotRecord[]>>
  /** Loads the bots and resolves to the id of the one to chat with; throws when they can't be loaded. */
  ensureBot: () => Promise<string | null>
  /** Reloads the bots, and leaves the selected one if it is gone. Never fails. */
  refreshBots: () => Promise<void>
  reset: () => void
}

export function createChatBots(deps: ChatBotsDeps): ChatBots {
  const { api, userScopeGeneration } = deps
  const { currentBotId } = deps.selection
  const bots = shallowRef<readonly BotRecord[]>([])
  /** Reads are numbered: an older answer serves until a newer one is there, and never replaces it. */
  let latestRead = 0
  let shownRead = 0

  /** False when the answer arrived after a sign-out. */
  async function load(): Promise<boolean> {
    const isSameUser = userScopeGeneration.begin()
    const read = ++latestRead
    try {
      const answer = await api.fetchBots()
      if (!isSameUser()) return false
      if (read > shownRead) {
        shownRead = read
        bots.value = answer
      }
      return true
    } catch (failure) {
      if (!isSameUser()) return false
      throw failure
    }
  }

  const selectedBot = () => bots.value.find(({ id }) => id === currentBotId.value)

  async function leaveDeletedBot() {
    if (!currentBotId.value) return
    const selected = selectedBot()
    if (selected && selected.status !== 'deleting') return
    const fallback = pickFallbackBot(bots.value)
    if (fallback) await deps.selectBot(fallback)
    else currentBotId.value = null
  }

  return {
    bots,

    async ensureBot() {
      try {
        if (!(await load())) return null
      } catch (failure) {
        console.error('Failed to fetch bots:', failure)
        throw failure
      }
      const selected = selectedBot()
      if (!selected || isPendingBot(selected)) currentBotId.value = pickFallbackBot(bots.value)
      return currentBotId.value
    },

    async refreshBots() {
      const before = bots.value
      try {
        if (!(await load())) return
        const left = new Set(bots.value.filter(({ status }) => status !== 'deleting').map(({ id }) => id))
        await leaveDeletedBot()
        for (const { id } of before) if (id && !left.has(id)) deps.forgetChats(id)
      } catch (failure) {
        console.error('Failed to refresh bots:', failure)
      }
    },

    reset() {
      bots.value = []
    },
  }
}

/** The bot to open by default. Never one that is being deleted, which stays listed for a while. */
export function pickFallbackBot(bots: readonly BotRecord[]): string | null {
  const bot = bots.find((each) => !isPendingBot(each)) ?? bots.find(({ status }) => status !== 'deleting')
  return bot?.id || null
}
