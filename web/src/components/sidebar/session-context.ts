/** What the sessions panel hands to its rows, wherever in it they stand. */
import type { InjectionKey, Ref } from 'vue'
import type { BotAgent } from '@/utils/bot-agents'

/** The bot's agents, which name the agent of a session. */
export const SessionBotAgentsKey: InjectionKey<Readonly<Ref<readonly BotAgent[] | undefined>>> =
  Symbol('session-bot-agents')
