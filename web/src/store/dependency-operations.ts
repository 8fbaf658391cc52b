/** Installs, updates and reinstalls of workspace tools. */
import { useQueryCache } from '@pinia/colada'
import type { DependencyStreamEvent, WorkspaceDependency, WorkspaceDependencyList } from '@tavro/sdk'
import { defineStore } from 'pinia'
import { reactive } from 'vue'
import { useRouter } from 'vue-router'
import { refreshQueries } from '@/lib/refresh-queries'
import { invalidateBotApps } from '@/composables/api/useApps'
import {
  botDependenciesQueryKey,
  invalidateBotDependencies,
} from '@/composables/api/useWorkspaceDependencies'
import {
  type DependencyRequestOptions,
  streamDependencyOperation,
} from '@/composables/api/useWorkspaceDependencyStream'
import { i18n } from '@/i18n'
import { renderI18nMessage } from '@/i18n/catalogs'
import { getCurrentTeamId } from '@/lib/api-client'
import { isApiErrorAnswered, isApiErrorCode } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { trimmedText } from '@/utils/records'
import {
  type DependencyAction,
  dependencyDisplayName,
  formatDependencyVersion,
} from '@/utils/workspace-dependency'
import {
  correlationOf,
  createStreamOperationKernel,
  type OperationLog,
  type StartOperationResult,
  type StreamOperation,
} from './stream-operation-kernel'

/**
 * The operation doubles as the options of its own request, so a revision stored on it during one
 * run is used by the next.
 */
export interface DependencyOperation extends StreamOperation, DependencyRequestOptions {
  item: WorkspaceDependency
  action: DependencyAction
  resultVersion: string
  entrypoint: string
}

export interface DependencyOperationInput extends DependencyRequestOptions {
  botId: string
  item: WorkspaceDependency
  action: DependencyAction
  onBackgroundDone?: (operation: DependencyOperation) => void
}

const UNKNOWN_OUTCOME = 'workspace_dependency_operation_unknown'
/**
 * Ends of message keys: "update" leads to `bots.dependencies.background.updated`.
 */
const DONE_TEXTS = { install: 'installed', update: 'updated', reinstall: 'reinstalled' }

/**
 * The action is no part of the key, so an install and an update of the same tool share one, such
 * as "mira/node".
 */
const keyOf = (botId: string, depId: string) => `${botId}/${depId}`
const progressText = (name: string) => renderI18nMessage(`bots.dependencies.progress.${name}`)
const notice = (name: string, { item }: DependencyOperation) =>
  renderI18nMessage(`bots.dependencies.background.${name}`, {
    name: dependencyDisplayName(item, i18n.global.locale.value),
  })

/**
 * For an operation whose result nobody reported: it may have succeeded, so it gets a hint instead
 * of an error message.
 */
function endUnconfirmed(operation: DependencyOperation, cause?: unknown) {
  operation.status = 'unknown'
  operation.error = progressText('unknownHint')
  operation.errorDetails = correlationOf(cause)
}

/**
 * The cause is either an "error" event of the stream or a thrown error. The code for an unknown
 * outcome takes precedence over the message.
 */
function endFailed(operation: DependencyOperation, cause: unknown, message: string) {
  if (isApiErrorCode(cause, UNKNOWN_OUTCOME)) return endUnconfirmed(operation, cause)
  operation.status = 'error'
  operation.error = message
  operation.errorDetails = correlationOf(cause)
}

export const useDependencyOperationsStore = defineStore('dependency-operations', () => {
  const queryCache = useQueryCache()

  // Marks the tool in the cached list without waiting for the server. Only the matching row is
  // replaced; a reinstall shows as "installing", just like an install.
  function showProgressInList({ botId, item, action }: DependencyOperation) {
    const key = botDependenciesQueryKey(botId)
    const list = queryCache.getQueryData<WorkspaceDependencyList>(key)
    // A list that was never loaded has no row to mark.
    if (!list?.items) return
    const status = action === 'update' ? 'updating' : 'installing'
    const items = list.items.map((each) => (each.id === item.id ? { ...each, status } : each))
    queryCache.setQueryData(key, { ...list, items })
  }

  function apply(operation: DependencyOperation, event: DependencyStreamEvent, log: OperationLog) {
    switch (event.type) {
      case 'started':
        // A retry runs at the revision that the server chose.
        if (event.definition_revision) operation.definitionRevision = event.definition_revision
        // The tool rows are drawn from the app list, so reload it.
        void invalidateBotApps(queryCache, operation.botId)
        break
      case 'log':
        log.pushLine(event.stream, event.data)
        break
      case 'done':
        operation.status = 'done'
        operation.resultVersion = formatDependencyVersion(event.version)
        // Keeps only the first entrypoint, or an empty text when there is none.
        operation.entrypoint = Object.values(event.entrypoints ?? {})[0] ?? ''
        break
      case 'error':
        // The event itself is the cause, so that its code and correlation ids are looked at too.
        endFailed(operation, event, event.message)
    }
  }

  // Follows one run to its end. Normally an event sets the final status through apply; what is
  // left after the loop is a stream that broke or stopped without one.
  async function consume(operation: DependencyOperation, signal: AbortSignal, log: OperationLog) {
    const { botId, item, action } = operation
    let failure: unknown
    try {
      // The signal comes after the spread, so nothing in the operation can replace it.
      for await (const event of streamDependencyOperation(botId, item.id!, action, {
        ...operation,
        signal,
      })) {
        // An aborted run must not write to the operation any more, even if another event still
        // arrives.
        if (signal.aborted) return
        apply(operation, event, log)
      }
    } catch (error) {
      failure = error
    }
    // A status that an event has already settled stays, even when the stream throws afterwards.
    if (signal.aborted || operation.status !== 'running') return
    // Without an answer from the server, the work may still have been done there. A stream that
    // simply ends leaves `failure` undefined and takes this way as well.
    if (!isApiErrorAnswered(failure)) return endUnconfirmed(operation, failure)
    endFailed(operation, failure, resolveApiErrorMessage(failure, progressText('failedTitle')))
  }

  // These two work with raw keys, so they stay inside; callers get `get` and `start`, which build
  // the key from the bot and the tool.
  const { getByKey, startOperation, ...kernel } = createStreamOperationKernel<DependencyOperation>({
    router: useRouter(),
    actionLabel: () => renderI18nMessage('apps.viewBotApps'),
    unknownTitle: () => progressText('unknownTitle'),
    doneNotice: (operation) => ({ message: notice(DONE_TEXTS[operation.action], operation) }),
    failedTitle: (operation) => notice('failed', operation),
    // Clears the result of an earlier run and marks the row again, since that run's end may have
    // changed it.
    resetForRun(operation) {
      operation.resultVersion = ''
      operation.entrypoint = ''
      showProgressInList(operation)
    },
    // Reloading the list replaces the provisional mark with the server's own status. The bot's
    // agents are reloaded only for a tool of the "agent" category.
    invalidateOnSettle(cache, { botId, item }) {
      void invalidateBotDependencies(cache, botId)
      void invalidateBotApps(cache, botId)
      if (item.category === 'agent') void refreshQueries(cache, ['bot-agents', botId])
    },
    consume,
  })

  function start({
    onBackgroundDone,
    ...input
  }: DependencyOperationInput): StartOperationResult<DependencyOperation> {
    const { botId, item } = input
    // An item may come without an id. Refusing it here is what lets consume rely on `item.id!`.
    if (!botId || !item.id) return { kind: 'invalid' }
    const key = keyOf(botId, item.id)
    // Reactive, because apply and the end functions change the object in place. A blank revision
    // in the input falls back to the item's: "  " with an item at "r5" gives "r5".
    const create = () =>
      reactive<DependencyOperation>({
        ...input,
        key,
        teamId: getCurrentTeamId(),
        version: trimmedText(input.version),
        definitionRevision: trimmedText(input.definitionRevision) || trimmedText(item.definition_revision),
        status: 'running',
        lines: [],
        error: '',
        resultVersion: '',
        entrypoint: '',
      })
    return startOperation({ key, botId, onBackgroundDone, create })
  }

  // Without a tool id the key is "mira/", which start never registers, as it refuses an empty id.
  const get = (botId: string, depId = '') => getByKey(keyOf(botId, depId))

  return { ...kernel, get, start }
})
