/** The record of an app operation, and how the events of its stream change it. */
import type { AppStepKind, AppStreamEvent } from '@tavro/sdk'
import type { AppRequest } from '@/composables/api/useAppStream'
import { renderI18nMessage } from '@/i18n/catalogs'
import type { CorrelationIds } from '@/lib/api-error'
import { correlationOf, type StreamOperation } from '../stream-operation-kernel'

export interface AppOperationStep {
  kind: AppStepKind
  id: string
  status: string
  version: string
  message: string
}

export interface AppOperationInput extends AppRequest {
  registryId: string
  appId: string
  name: string
  /** The bot's team, when it may not be the current one. */
  teamId?: string
  /** Called in place of the success toast when the operation ends unwatched. */
  onBackgroundDone?: (operation: AppOperation) => void
}

export interface AppOperation extends StreamOperation, Omit<AppOperationInput, 'onBackgroundDone'> {
  installationId: string
  /** The server's word for the outcome, such as "installed" or "partial". */
  result: string
  version: string
  steps: AppOperationStep[]
}

/** Tells this run's outcome from that of an earlier request. */
export interface RunEvidence {
  /** The ids of the run's request. */
  origin?: CorrelationIds
  /** The app's revision before the request, when the list was at hand. */
  initialRevision?: string
  dependencies: Map<string, { initialVersion: string; observedUpdating: boolean }>
}

export const appOperationKey = (botId: string, registryId: string, appId: string) =>
  `${botId}/${registryId}/${appId}`

export const hasFailedStep = ({ steps }: Pick<AppOperation, 'steps'>) =>
  steps.some(({ status }) => status === 'failed')

/** An update or a removal that came to its end without doing all of its work. */
export function isIncomplete(
  operation: Pick<AppOperation, 'action' | 'steps'> & { result?: string },
): boolean {
  if (operation.action === 'remove') return hasFailedStep(operation) || operation.result === 'partial'
  return operation.action === 'update' && hasFailedStep(operation)
}

export const findStep = ({ steps }: AppOperation, kind: AppStepKind, id: string) =>
  steps.find((step) => step.kind === kind && step.id === id)

export function setStep(
  operation: AppOperation,
  kind: AppStepKind,
  id: string,
  state: Partial<AppOperationStep>,
) {
  const step = findStep(operation, kind, id)
  if (step) Object.assign(step, state)
  else operation.steps.push({ kind, id, status: 'running', version: '', message: '', ...state })
}

export function keepIds(operation: AppOperation, source: unknown) {
  operation.errorDetails = correlationOf(source) ?? operation.errorDetails
}

export function matchesOperationOrigin({ origin }: RunEvidence, record: unknown): boolean {
  const ids = correlationOf(record)
  if (!origin || !ids) return false
  if (origin.requestId && ids.requestId) return origin.requestId === ids.requestId
  return origin.traceId !== undefined && origin.traceId === ids.traceId
}

export function applyEvent(
  operation: AppOperation,
  evidence: RunEvidence,
  event: Exclude<AppStreamEvent, { type: 'log' }>,
) {
  switch (event.type) {
    case 'started':
      evidence.origin = correlationOf(event) ?? evidence.origin
      operation.version = event.version || operation.version
      break
    case 'step':
      setStep(operation, event.kind, event.id, { status: 'running' })
      break
    case 'step_done': {
      const { status, version = '', code } = event
      const message = code ? renderI18nMessage(`errors.${code}`) : (event.message ?? '')
      setStep(operation, event.kind, event.id, { status, version, message })
      if (status !== 'failed') break
      keepIds(operation, event)
      evidence.origin ??= correlationOf(event)
      break
    }
    case 'done':
      operation.status = 'done'
      operation.result = event.status ?? ''
      operation.version = event.version || operation.version
      if (event.status !== 'partial') {
        if (!hasFailedStep(operation)) operation.errorDetails = undefined
      } else if (!hasFailedStep(operation) || matchesOperationOrigin(evidence, event)) {
        keepIds(operation, event)
      }
      break
    case 'error':
      operation.status = 'error'
      operation.error = event.message
      operation.errorDetails = correlationOf(event)
  }
}
