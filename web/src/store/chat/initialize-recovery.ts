import { watch } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { trimmedText } from '@/utils/records'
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

const pause = (milliseconds: number) => new Promise<void>((resolve) => setTimeout(resolve, milliseconds))

export function createInitializeRecovery(deps: InitializeRecoveryDeps): InitializeRecovery {
  const selectedBot = () => trimmedText(deps.currentBotId.value)
  let calls = 0
  let newest = Promise.resolve()

  async function retry(botId: string, call: number) {
    let delay = INITIALIZE_RETRY_INITIAL_DELAY_MS
    for (let failures = 1; selectedBot() === botId; failures++) {
      // A later call goes on for both, so that nothing is tried or reported twice.
      if (call !== calls) return newest
      try {
        return await deps.initialize()
      } catch (failure) {
        if (selectedBot() !== botId || call !== calls) continue
        if (failures === 1) console.error('Chat initialize failed; retrying with backoff:', failure)
        if (failures === 2) deps.reportApiError(failure, renderI18nMessage('chat.sessionsLoadFailed'))
      }
      await pause(delay)
      delay = Math.min(delay * 2, INITIALIZE_RETRY_MAX_DELAY_MS)
    }
  }

  function initializeWithRetry(botId: string) {
    newest = retry(botId.trim(), ++calls)
    return newest
  }

  return { initializeWithRetry, initializeWithRecovery: () => initializeWithRetry(selectedBot()) }
}

export interface BotIdInitializeWatchDeps
  extends Readonly<Pick<ChatSelection, 'currentBotId'>>, Pick<InitializeRecovery, 'initializeWithRetry'> {
  resetUserScopedState: () => void
}

/** Brings the chat up for whichever bot is selected, now and at each change. */
export function bindBotIdInitializeWatch(deps: BotIdInitializeWatchDeps): void {
  watch(
    deps.currentBotId,
    (botId) => {
      if (trimmedText(botId)) void deps.initializeWithRetry(trimmedText(botId))
      else deps.resetUserScopedState()
    },
    { immediate: true },
  )
}
