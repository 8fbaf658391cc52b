/**
 * Long operations on a bot's workspace that answer with a stream. An operation outlives the dialogs that show it, and
 * one that ends unwatched is announced by a toast. The stores for apps and for tools supply events and texts.
 */
import { type QueryCache, useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { markRaw, onScopeDispose, shallowReactive } from 'vue'
import type { Router } from 'vue-router'
import { getCurrentTeamId } from '@/lib/api-client'
import { apiErrorCorrelation, type CorrelationIds, hasApiErrorCorrelation } from '@/lib/api-error'
import { apiErrorToastOptions } from '@/lib/api-error-toast'
import { onAuthSessionCleared } from '@/lib/auth-session'

export const MAX_LOG_LINES = 2000
const ACTIONABLE_TOAST_MS = 8000
/** Views get new lines in batches: a script can write thousands a second. */
const LOG_BATCH_MS = 100

export type OperationStatus = 'running' | 'done' | 'error' | 'unknown'
export type LogLine = { id: number; stream: 'stdout' | 'stderr'; data: string }
export type OperationLog = { pushLine: (stream: LogLine['stream'], data: string) => void }

export interface StreamOperation {
  key: string
  botId: string
  teamId?: string
  status: OperationStatus
  /** Replaced as a whole when lines arrive. */
  lines: readonly LogLine[]
  error: string
  errorDetails?: CorrelationIds
}

export type StartOperationResult<Operation> =
  { kind: 'started' | 'running' | 'busy'; operation: Operation } | { kind: 'invalid'; operation?: undefined }

export interface KernelConfig<Operation> {
  router: Pick<Router, 'push'>
  actionLabel: () => string
  unknownTitle: (operation: Operation) => string
  doneNotice: (operation: Operation) => { message: string; warning?: boolean }
  failedTitle: (operation: Operation) => string
  resetForRun: (operation: Operation) => void
  invalidateOnSettle: (queryCache: QueryCache, operation: Operation) => void
  /**
   * Reads the stream, and leaves the record in a final status. A retry reuses the record, so nothing is changed once
   * the signal has fired.
   */
  consume: (operation: Operation, signal: AbortSignal, log: OperationLog) => Promise<void>
}

interface StartOptions<Operation> {
  key: string
  botId: string
  /** Called in place of the success toast. */
  onBackgroundDone?: (operation: Operation) => void
  create: () => Operation
}

/** Names the one toast of an operation, which the next try takes away. */
const toastIdOf = ({ key }: StreamOperation) => `operation ${key}`

/** The ids that an event, a record or a failure carries; nothing when it has none. */
export const correlationOf = (source: unknown): CorrelationIds | undefined =>
  hasApiErrorCorrelation(source) ? apiErrorCorrelation(source) : undefined

export function createStreamOperationKernel<Operation extends StreamOperation>(
  config: KernelConfig<Operation>,
) {
  const queryCache = useQueryCache()
  const operations = shallowReactive(new Map<string, Operation>())
  const viewers = new Map<string, Set<string>>()
  /** Abort controllers of the runs that have not settled yet. */
  const controllers = new Map<string, AbortController>()
  const doneHandlers = new Map<string, (operation: Operation) => void>()
  let lastLineId = 0

  const getByKey = (key: string) => operations.get(key)
  const isViewed = (key: string) => viewers.has(key)
  const runningFor = (botId: string) =>
    [...operations.values()].find((operation) => operation.botId === botId && operation.status === 'running')

  function forget(key: string) {
    operations.delete(key)
    viewers.delete(key)
    doneHandlers.delete(key)
    controllers.get(key)?.abort()
    controllers.delete(key)
  }

  function view(key: string, viewerId: string) {
    if (operations.has(key)) viewers.set(key, new Set(viewers.get(key)).add(viewerId))
  }

  function unview(key: string, viewerId: string) {
    const watching = viewers.get(key)
    if (!watching?.delete(viewerId) || watching.size > 0) return
    viewers.delete(key)
    const operation = operations.get(key)
    if (!operation || operation.status === 'running') return
    // The outcome is known but the stream is still open. Forgetting the operation cancels its run, so reload here what
    // settling would have reloaded.
    if (controllers.has(key)) config.invalidateOnSettle(queryCache, operation)
    forget(key)
  }

  function openLog(operation: Operation, signal: AbortSignal) {
    let waiting: LogLine[] = []
    let timer: ReturnType<typeof setTimeout> | undefined

    function flush() {
      clearTimeout(timer)
      timer = undefined
      if (!signal.aborted && waiting.length > 0) {
        operation.lines = markRaw([...operation.lines, ...waiting].slice(-MAX_LOG_LINES))
      }
      waiting = []
    }

    function pushLine(stream: LogLine['stream'], data: string) {
      lastLineId += 1
      waiting.push({ id: lastLineId, stream, data })
      // Timers are slow in a hidden window, and the lines keep coming.
      if (waiting.length > 2 * MAX_LOG_LINES) waiting = waiting.slice(-MAX_LOG_LINES)
      timer ??= setTimeout(flush, LOG_BATCH_MS)
    }

    return { pushLine, flush }
  }

  async function run(operation: Operation) {
    controllers.get(operation.key)?.abort()
    toast.dismiss(toastIdOf(operation))
    const controller = new AbortController()
    controllers.set(operation.key, controller)
    Object.assign(operation, { status: 'running', lines: [], error: '', errorDetails: undefined })
    const log = openLog(operation, controller.signal)
    try {
      config.resetForRun(operation)
      await config.consume(operation, controller.signal, log)
    } catch (error) {
      console.warn('[operations] following a stream failed', error)
    }
    log.flush()
    if (!controller.signal.aborted) settle(operation)
  }

  function settle(operation: Operation) {
    controllers.delete(operation.key)
    // A record that stayed "running" would block every other operation of its bot.
    if (operation.status === 'running') operation.status = 'error'
    config.invalidateOnSettle(queryCache, operation)
    if (isViewed(operation.key)) return
    const onDone = doneHandlers.get(operation.key)
    forget(operation.key)
    announce(operation, onDone)
  }

  function announce(operation: Operation, onDone: ((operation: Operation) => void) | undefined) {
    const options = apiErrorToastOptions(operation.errorDetails, {
      id: toastIdOf(operation),
      duration: ACTIONABLE_TOAST_MS,
    })
    const appsTab = { name: 'bot-detail', params: { botName: operation.botId }, query: { tab: 'apps' } }
    // The bot can't be opened from another team.
    const isReachable = (operation.teamId ?? '') === getCurrentTeamId()
    const action = isReachable
      ? { label: config.actionLabel(), onClick: () => config.router.push(appsTab) }
      : undefined
    const description = operation.error
    if (operation.status === 'unknown') {
      toast.warning(config.unknownTitle(operation), { ...options, description, action })
    } else if (operation.status === 'done') {
      const { message, warning } = config.doneNotice(operation)
      if (onDone && !warning) onDone(operation)
      else toast[warning ? 'warning' : 'success'](message, { ...options, action })
    } else {
      toast.error(config.failedTitle(operation), { ...options, description })
    }
  }

  function startOperation({
    key,
    botId,
    onBackgroundDone,
    create,
  }: StartOptions<Operation>): StartOperationResult<Operation> {
    const running = runningFor(botId)
    if (running) return { kind: running.key === key ? 'running' : 'busy', operation: running }
    const watching = viewers.get(key)
    forget(key)
    if (watching) viewers.set(key, watching)
    if (onBackgroundDone) doneHandlers.set(key, onBackgroundDone)
    const operation = create()
    operations.set(key, operation)
    void run(operation)
    return { kind: 'started', operation }
  }

  /** Repeats a failed operation. An unconfirmed one is not repeated, since it may have done its work. */
  function retry(key: string): boolean {
    const operation = operations.get(key)
    if (operation?.status !== 'error' || runningFor(operation.botId)) return false
    void run(operation)
    return true
  }

  function reset() {
    for (const key of operations.keys()) forget(key)
  }

  onScopeDispose(onAuthSessionCleared(reset), true)

  return { operations, getByKey, runningFor, isViewed, view, unview, startOperation, retry, reset }
}

/** Waits, at most until an abort. Never rejects. */
export function abortableDelay(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(finish, ms)
    function finish() {
      clearTimeout(timer)
      signal?.removeEventListener('abort', finish)
      resolve()
    }
    if (signal?.aborted) finish()
    else signal?.addEventListener('abort', finish)
  })
}

interface PollOptions {
  intervalMs: number
  maxMs: number
  signal: AbortSignal
  check: () => Promise<boolean>
}

/** Resolves to true as soon as `check` does. The first check comes after one interval. */
export async function pollUntilReconciled({
  intervalMs,
  maxMs,
  signal,
  check,
}: PollOptions): Promise<boolean> {
  const deadline = Date.now() + maxMs
  while (Date.now() < deadline && !signal.aborted) {
    await abortableDelay(intervalMs, signal)
    if (signal.aborted) return false
    if (await check()) return true
  }
  return false
}
