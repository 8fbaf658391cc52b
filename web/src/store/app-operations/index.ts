/** Installs, updates, resumes and removals of apps. */
import { useQueryCache } from '@pinia/colada'
import { type BotAppList, getBotsByBotIdApps } from '@tavro/sdk'
import { defineStore } from 'pinia'
import { reactive } from 'vue'
import { useRouter } from 'vue-router'
import { refreshQueries } from '@/lib/refresh-queries'
import { botAppsQueryKey, invalidateBotApps, invalidateBotConnections } from '@/composables/api/useApps'
import { streamAppOperation } from '@/composables/api/useAppStream'
import { botDependenciesQueryKey } from '@/composables/api/useWorkspaceDependencies'
import { renderI18nMessage } from '@/i18n/catalogs'
import { getCurrentTeamId, teamHeader } from '@/lib/api-client'
import { isApiErrorAnswered } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { appInProgress, findApp } from '@/utils/app-records'
import { isRecord } from '@/utils/records'
import {
  correlationOf,
  createStreamOperationKernel,
  type OperationLog,
  pollUntilReconciled,
  type StartOperationResult,
} from '../stream-operation-kernel'
import {
  type AppOperation,
  type AppOperationInput,
  appOperationKey,
  applyEvent,
  hasFailedStep,
  isIncomplete,
  keepIds,
  type RunEvidence,
} from './operation'
import { prepareRecovery, settleFromEntry } from './reconcile'

export { type AppOperation, type AppOperationInput, type AppOperationStep, isIncomplete } from './operation'

/**
 * The interval also sets how soon a lost request is given up: three quiet polls take about nine
 * seconds, against ten minutes for one the server has answered.
 */
const RECONCILE_POLL_MS = 3000
const RECONCILE_MAX_MS = 10 * 60_000
/** A poll that hangs must not keep the operation running, and its bot blocked, past the deadline. */
const POLL_TIMEOUT_MS = 30_000

/** A server that works on the request shows it by then. */
const MOST_QUIET_POLLS = 3

/**
 * Serves both a refusal by the server and a request that got no answer; the generic title is the
 * fallback text for the failure.
 */
function endFailed(operation: AppOperation, failure: unknown) {
  operation.status = 'error'
  operation.error = resolveApiErrorMessage(failure, renderI18nMessage('apps.progress.failedTitle'))
}

function doneMessage(operation: AppOperation): string {
  const { action, result, name } = operation
  const say = (outcome: string) => renderI18nMessage(`apps.background.${outcome}`, { name })
  // The incomplete cases come first, or a removal with a failed step would be reported as partial.
  // An install with a failed step gets past this line and is called partial by the next, even when
  // its result is "installed".
  if (isIncomplete(operation)) return say(action === 'remove' ? 'removeIncomplete' : 'updateIncomplete')
  if (hasFailedStep(operation)) return say('partial')
  if (action === 'remove') return say('removed')
  if (action === 'update') return say('updated')
  return say(result === 'partial' ? 'partial' : 'installed')
}

/** `lost` is the failure of a request that got no answer, and may never have reached the server. */
async function reconcile(operation: AppOperation, evidence: RunEvidence, signal: AbortSignal, lost: unknown) {
  // Counts over the whole reconciliation. A failed poll or one that shows work in progress neither
  // adds to it nor resets it.
  let quietPolls = 0

  async function check() {
    // The team is taken from the operation, because the user may have switched to another one
    // since the start.
    const { data } = await getBotsByBotIdApps({
      path: { bot_id: operation.botId },
      headers: teamHeader(operation.teamId),
      signal: AbortSignal.any([signal, AbortSignal.timeout(POLL_TIMEOUT_MS)]),
      // An unreadable poll settles nothing, like a refused one.
    }).catch(() => ({ data: undefined }))
    // Must stand before the entry is looked up: a missing list would look like a missing app,
    // which for a removal means success.
    if (signal.aborted || !isRecord(data)) return false
    const entry = findApp(data.items, operation)
    if (settleFromEntry(operation, evidence, entry)) return true
    // Without a lost failure the server is known to have the request, so silence proves nothing
    // and polling goes on to the deadline.
    if (!lost || (entry && appInProgress(entry))) return false
    quietPolls += 1
    if (quietPolls < MOST_QUIET_POLLS) return false
    endFailed(operation, lost)
    return true
  }
  const isSettled = await pollUntilReconciled({
    intervalMs: RECONCILE_POLL_MS,
    maxMs: RECONCILE_MAX_MS,
    signal,
    check,
  })
  // After an abort the record is left as it is; "unknown" is for a run that used up its time.
  if (isSettled || signal.aborted) return
  operation.status = 'unknown'
  operation.error = renderI18nMessage('apps.progress.unknownHint')
}

export const useAppOperationsStore = defineStore('app-operations', () => {
  const queryCache = useQueryCache()

  async function consume(operation: AppOperation, signal: AbortSignal, log: OperationLog) {
    // Read before the request goes out. A list loaded later could already contain the new version,
    // and the change could no longer be seen.
    const cached = queryCache.getQueryData<BotAppList>(botAppsQueryKey(operation.botId))
    const evidence = prepareRecovery(operation, findApp(cached?.items, operation))
    // Separates a stream that broke after a response from a request that got none; only the latter
    // may be given up early by reconcile.
    let hasAnswer = false
    const onResponse = (response: Response) => {
      hasAnswer = true
      evidence.origin = correlationOf(response)
    }
    let failure: unknown
    try {
      for await (const event of streamAppOperation({ ...operation, signal, onResponse })) {
        // Checked for each event, so that one arriving after an abort does not touch the record.
        if (signal.aborted) return
        if (event.type === 'log') log.pushLine(event.stream, event.data ?? '')
        else applyEvent(operation, evidence, event)
        // Reload the app list: it offers "View progress" once it shows the app as in progress.
        if (event.type === 'started') void invalidateBotApps(queryCache, operation.botId)
      }
    } catch (error) {
      failure = error
    }
    // An outcome that was already read stands, even if the stream breaks after it.
    if (signal.aborted || operation.status !== 'running') return
    keepIds(operation, failure)
    // A refusal such as a 409 is a final answer, so there is nothing to look for in the list.
    if (isApiErrorAnswered(failure)) return endFailed(operation, failure)
    log.pushLine('stderr', renderI18nMessage('apps.progress.reconnecting'))
    // The broken stream may have taken unread events with it, "started" among them.
    void invalidateBotApps(queryCache, operation.botId)
    await reconcile(operation, evidence, signal, hasAnswer ? undefined : failure)
  }

  // The two functions taken out here stay private behind start and get, which build the key; the
  // rest of the kernel becomes part of the store.
  const { getByKey, startOperation, ...kernel } = createStreamOperationKernel<AppOperation>({
    router: useRouter(),
    actionLabel: () => renderI18nMessage('apps.viewBotApps'),
    unknownTitle: () => renderI18nMessage('apps.progress.unknownTitle'),
    doneNotice: (operation) => ({
      message: doneMessage(operation),
      warning: operation.result === 'partial' || hasFailedStep(operation),
    }),
    failedTitle: ({ name }) => renderI18nMessage('apps.background.failed', { name }),
    // A retry runs on the same record. A failed step left over from the first run would turn a
    // clean second run into a warning.
    resetForRun(operation) {
      operation.result = ''
      operation.steps = []
    },
    invalidateOnSettle(cache, { botId }) {
      void invalidateBotConnections(cache, botId)
      void refreshQueries(cache, botDependenciesQueryKey(botId), ['bot-agents', botId])
    },
    consume,
  })

  // The callback is split off so that it does not end up in the reactive record.
  function start({ onBackgroundDone, ...input }: AppOperationInput): StartOperationResult<AppOperation> {
    const { botId, registryId, appId } = input
    if (!botId || !registryId || !appId) return { kind: 'invalid' }
    const key = appOperationKey(botId, registryId, appId)
    // Passed as a function, so a start that is answered with "running" or "busy" need not build a
    // record.
    const create = () =>
      reactive<AppOperation>({
        ...input,
        key,
        teamId: input.teamId ?? getCurrentTeamId(),
        installationId: input.installationId ?? '',
        removeUnreferencedRequired: input.removeUnreferencedRequired ?? false,
        status: 'running',
        result: '',
        version: '',
        steps: [],
        lines: [],
        error: '',
      })
    return startOperation({ key, botId, onBackgroundDone, create })
  }

  // With the defaults the key is like "mira//", which matches no operation, since start refuses
  // empty ids.
  const get = (botId: string, registryId = '', appId = '') =>
    getByKey(appOperationKey(botId, registryId, appId))

  return { ...kernel, get, start }
})
