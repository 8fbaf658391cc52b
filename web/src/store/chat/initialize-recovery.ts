import { watch } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { backoffMs } from '@shared/backoff'
import { promiseTimeout } from '@vueuse/core'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import type { ChatBootstrap } from './bootstrap'
import type { ChatSelection, ReportApiError } from './types'

export const INITIALIZE_RETRY_INITIAL_DELAY_MS = 1000
export const INITIALIZE_RETRY_MAX_DELAY_MS = 30_000

export interface InitializeRecoveryDeps {
  selection: Readonly<Pick<ChatSelection, 'currentBotId'>>
  bootstrap: Pick<ChatBootstrap, 'initialize'>
  reportApiError: ReportApiError
}

export interface InitializeRecovery {
  /** Loads the chat, and retries until that succeeds or another bot is selected. Never fails. */
  initializeWithRetry: (botId: string) => Promise<void>
  initializeWithRecovery: () => Promise<void>
}

export function createInitializeRecovery(deps: InitializeRecoveryDeps): InitializeRecovery {
  const selectedBot = () => deps.selection.currentBotId.value ?? ''
  const calls = createGeneration()
  let newest = Promise.resolve()

  async function retry(botId: string, isNewest: IsCurrent) {
    for (let failures = 1; selectedBot() === botId; failures++) {
      // A newer call retries for this one too, so that nothing is tried or reported twice.
      if (!isNewest()) return newest
      try {
        return await deps.bootstrap.initialize()
      } catch (failure) {
        if (selectedBot() !== botId || !isNewest()) continue
        if (failures === 1) console.error('Chat initialize failed; retrying with backoff:', failure)
        if (failures === 2) deps.reportApiError(failure, renderI18nMessage('chat.sessionsLoadFailed'))
      }
      await promiseTimeout(
        backoffMs(failures - 1, INITIALIZE_RETRY_INITIAL_DELAY_MS, INITIALIZE_RETRY_MAX_DELAY_MS),
      )
    }
  }

  function initializeWithRetry(botId: string) {
    newest = retry(botId, calls.supersede())
    return newest
  }

  return { initializeWithRetry, initializeWithRecovery: () => initializeWithRetry(selectedBot()) }
}

export interface BotIdInitializeWatchDeps {
  selection: Readonly<Pick<ChatSelection, 'currentBotId'>>
  recovery: Pick<InitializeRecovery, 'initializeWithRetry'>
  resetUserScopedState: () => void
}

/** Loads the chat of the selected bot, now and whenever another one is selected. */
export function bindBotIdInitializeWatch(deps: BotIdInitializeWatchDeps): void {
  watch(
    deps.selection.currentBotId,
    (botId) => {
      if (botId) void deps.recovery.initializeWithRetry(botId)
      else deps.resetUserScopedState()
    },
    { immediate: true },
  )
}
