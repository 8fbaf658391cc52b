/** What the sessions panel provides to its rows. */
import { inject, type InjectionKey, type Ref } from 'vue'
import type { BotAgent } from '@/utils/bot-agents'
import type { SessionSelection } from './session-selection'

/** The bot's agents, which name the agent of a session. */
export const SessionBotAgentsKey: InjectionKey<Readonly<Ref<readonly BotAgent[] | undefined>>> =
  Symbol('session-bot-agents')

export const SessionSelectionKey: InjectionKey<SessionSelection> = Symbol('session-selection')

export function useSessionSelection(componentName: string): SessionSelection {
  const selection = inject(SessionSelectionKey, undefined)
  if (!selection) throw new Error(`${componentName} must be used within the sessions panel`)
  return selection
}
