/** Reads the outcome of an operation whose stream was lost off the bot's app list. */
import type { AppInstallation } from '@tavro/sdk'
import { renderI18nMessage } from '@/i18n/catalogs'
import { hasApiErrorCorrelation } from '@/lib/api-error'
import { appInProgress, appLastError } from '@/utils/app-records'
import { trimmedText } from '@/utils/records'
import { dependencyInProgress, dependencyLastError } from '@/utils/workspace-dependency'
import { correlationOf } from '../stream-operation-kernel'
import {
  type AppOperation,
  findStep,
  hasFailedStep,
  keepIds,
  matchesOperationOrigin,
  type RunEvidence,
  setStep,
} from './operation'

const dependencyOf = (entry: AppInstallation | undefined, id: string) =>
  entry?.dependencies?.find((reference) => reference.id === id)?.dependency

/**
 * Blank ids drop out and repeated ones merge, so a dependency is restored once for each poll.
 */
const distinctIds = (ids: string[] = []) => new Set(ids.map(trimmedText).filter(Boolean))

function settledStepStatus({ action }: AppOperation) {
  if (action === 'update') return 'updated'
  return action === 'remove' ? 'removed' : 'installed'
}

/** Records the app's entry as it was before the request: a later poll may already show the request's own work. */
export function prepareRecovery(operation: AppOperation, entry: AppInstallation | undefined): RunEvidence {
  const evidence: RunEvidence = { initialRevision: entry?.revision, dependencies: new Map() }
  for (const id of distinctIds(operation.update?.dependencies)) {
    // Without a version from before, a later one proves no move: the comparison in
    // restoreDependencyStep needs both.
    const initialVersion = trimmedText(dependencyOf(entry, id)?.installed_version)
    evidence.dependencies.set(id, { initialVersion, observedUpdating: false })
  }
  return evidence
}

/** Restores a dependency's step from its record; false while that shows no outcome of this run. */
function restoreDependencyStep(
  operation: AppOperation,
  evidence: RunEvidence,
  entry: AppInstallation,
  id: string,
) {
  const step = findStep(operation, 'dependency', id)
  // A step that the stream has already ended keeps its status; the list fills in what is still
  // open.
  if (step && step.status !== 'running') return true
  const record = dependencyOf(entry, id)
  if (!record?.status) return false

  const ownsResult = matchesOperationOrigin(evidence, record)
  const isAnonymous = !hasApiErrorCorrelation(record)
  const before = evidence.dependencies.get(id)
  // Noted before the return for work in progress, so that a later poll remembers it. A tool that
  // goes from 1.2 through "updating" back to 1.2 then still counts as moved.
  if (before && record.status === 'updating' && (ownsResult || (isAnonymous && step)))
    before.observedUpdating = true
  if (dependencyInProgress(record)) return false

  const version = trimmedText(record.installed_version)
  const hasMoved =
    before?.observedUpdating || (version && before?.initialVersion && version !== before.initialVersion)
  // A record with no ids can belong to anyone, so it needs a visible move, such as 1.2 to 1.3, and
  // no error. A record with another request's ids is never accepted, whatever its version.
  const isInferred = isAnonymous && record.status === 'installed' && !record.last_error && hasMoved
  if (!ownsResult && !isInferred) return false

  // An error on the record counts as a failure even where its status is "installed".
  const hasFailed = Boolean(record.last_error) || record.status === 'failed'
  const message = dependencyLastError(record, renderI18nMessage)
  setStep(operation, 'dependency', id, {
    status: hasFailed ? 'failed' : settledStepStatus(operation),
    version,
    message,
  })
  if (hasFailed) keepIds(operation, record)
  return true
}

function restoreDependencySteps(
  operation: AppOperation,
  evidence: RunEvidence,
  entry: AppInstallation,
): boolean {
  const isUpdate = operation.action === 'update'
  const announced = operation.steps.filter(({ kind }) => kind === 'dependency').map(({ id }) => id)
  // An update is judged by the tools it asked for, whether or not the stream announced them; other
  // actions have just the announced steps to go by.
  const targets = [...distinctIds(isUpdate ? operation.update?.dependencies : announced)]
  // Goes through the whole list before judging it. Stopping at the first unfinished tool would
  // miss an "updating" state of the ones after it.
  const restored = targets.map((id) => restoreDependencyStep(operation, evidence, entry, id))
  return !isUpdate || restored.every(Boolean)
}

/** Whether the entry shows what was asked for. If the request never reached the server, the old entry is unchanged. */
function showsRequestedChange(
  { action, install, update }: AppOperation,
  evidence: RunEvidence,
  entry: AppInstallation,
) {
  // The run's own ids are proof enough, and come before the check for failure so that its own
  // failed entry gets through.
  if (matchesOperationOrigin(evidence, entry)) return true
  if (entry.status === 'failed') return false
  if (action === 'install') return Boolean(entry.installation_id) && entry.revision === install?.revision
  if (action === 'resume') return Boolean(entry.installation_id)
  // An update of tools alone has been proven by their steps by now. A release must differ from a
  // known earlier revision, as "new" does from "old"; with none known, just the ids can prove it.
  return (
    !update?.release ||
    (evidence.initialRevision !== undefined && entry.revision !== evidence.initialRevision)
  )
}

function applySettled(operation: AppOperation, evidence: RunEvidence, entry: AppInstallation | undefined) {
  // A failed entry gets this far only with the ids of this run, so the error is its own.
  if (entry?.status === 'failed') {
    operation.status = 'error'
    operation.error = appLastError(entry, renderI18nMessage) || renderI18nMessage('apps.progress.failedTitle')
    operation.errorDetails = correlationOf(entry)
    return
  }
  const isPartial = entry?.status === 'partial'
  if (!isPartial && !hasFailedStep(operation)) operation.errorDetails = undefined
  if (isPartial && matchesOperationOrigin(evidence, entry)) keepIds(operation, entry)
  // Steps that were cut off by the lost stream take the success status of the action, for example
  // "updated"; failed ones keep theirs.
  for (const step of operation.steps)
    if (step.status === 'running') step.status = settledStepStatus(operation)
  operation.status = 'done'
  operation.result = entry ? (entry.status ?? '') : 'removed'
  operation.version = entry?.version || operation.version
}

/** Ends the operation when its app's entry shows the outcome, and says whether it did. */
export function settleFromEntry(
  operation: AppOperation,
  evidence: RunEvidence,
  entry: AppInstallation | undefined,
): boolean {
  if (operation.action === 'remove') {
    // An entry without an installation_id is an app that is merely on offer, so for a removal it
    // is as good as gone.
    const left = entry?.installation_id ? entry : undefined
    if (left && !(left.status === 'failed' && matchesOperationOrigin(evidence, left))) return false
    applySettled(operation, evidence, left)
    return true
  }
  if (!entry || appInProgress(entry)) return false
  // Comes before the release is checked: a tool's state is then noted even on polls where the
  // release has not moved yet, and applySettled can see the failed steps.
  if (!restoreDependencySteps(operation, evidence, entry)) return false
  if (!showsRequestedChange(operation, evidence, entry)) return false
  applySettled(operation, evidence, entry)
  return true
}
