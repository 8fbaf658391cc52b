import type { ShallowRef } from 'vue'
import { notBuiltYet } from './not-built-yet'
import type { BotRecord, ChatSelection, UserScopeGeneration } from './types'

export interface ChatBotsDeps extends Pick<ChatSelection, 'currentBotId'> {
  userScopeGeneration: UserScopeGeneration
  fetchBots: () => Promise<BotRecord[]>
  selectBot: (botId: string) => Promise<void>
}

export interface ChatBots {
  readonly bots: Readonly<ShallowRef<readonly BotRecord[]>>
  /** Loads the bots and answers the one to chat with; throws when they can't be loaded. */
  ensureBot: () => Promise<string | null>
  refreshBots: () => Promise<void>
  reset: () => void
}

export function createChatBots(deps: ChatBotsDeps): ChatBots {
  return notBuiltYet('createChatBots', deps)
}

export function pickFallbackBot(bots: readonly BotRecord[]): string | null {
  return notBuiltYet('pickFallbackBot', bots)
}
