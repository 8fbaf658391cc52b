import { notBuiltYet } from './not-built-yet'
import type { ChatSelection, ReportApiError } from './types'

export const INITIALIZE_RETRY_INITIAL_DELAY_MS = 1000
export const INITIALIZE_RETRY_MAX_DELAY_MS = 30_000

export interface InitializeRecoveryDeps extends Readonly<Pick<ChatSelection, 'currentBotId'>> {
  initialize: () => Promise<void>
  reportApiError: ReportApiError
}

export interface InitializeRecovery {
  /** Tries until it succeeds or another bot is selected. Never fails. */
  initializeWithRetry: (botId: string) => Promise<void>
  initializeWithRecovery: () => Promise<void>
}

export function createInitializeRecovery(deps: InitializeRecoveryDeps): InitializeRecovery {
  return notBuiltYet('createInitializeRecovery', deps)
}

export interface BotIdInitializeWatchDeps
  extends Readonly<Pick<ChatSelection, 'currentBotId'>>, Pick<InitializeRecovery, 'initializeWithRetry'> {
  resetUserScopedState: () => void
}

/** Brings the chat up for whichever bot is selected, now and at each change. */
export function bindBotIdInitializeWatch(deps: BotIdInitializeWatchDeps): void {
  return notBuiltYet('bindBotIdInitializeWatch', deps)
}
