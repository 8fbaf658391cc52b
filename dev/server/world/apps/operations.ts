/** Installing, updating and removing an app, step by step. */
import type { AppStepKind, AppStreamEvent } from '@tavro/sdk'
import { Failure } from '../../core/failure'
import { connectionsOf, removeConnection } from '../connectors'
import {
  connectorRefs,
  findInstallation,
  type Installation,
  installationRecord,
  installations,
  installedRelease,
  newInstallation,
  removalPreview,
  unreferencedApps,
} from './installations'
import { releaseOf, requiredAppsOf } from './marketplace'
import { isInProgress, requireRunningWorkspace, toolCopies, toolOf, withPrerequisites } from './tools'
import { installTool, type Job, startJob } from './work'

type AppJob = Job<AppStreamEvent>
type AppCall = Parameters<typeof startJob>[0]

/**
 * A pause before the work of each step, so that a client can show the steps one after another.
 */
const STEP_MS = 300

/** Runs one step. If it fails, that is reported, and the operation goes on. */
async function step(
  job: AppJob,
  kind: AppStepKind,
  id: string,
  work: () => Promise<{ status: string; version?: string }> | { status: string; version?: string },
) {
  job.emit({ type: 'step', kind, id })
  // Stands outside the `try`, so an error thrown while waiting ends the operation instead of being
  // reported as a failed step.
  await job.wait(STEP_MS)
  try {
    job.emit({ type: 'step_done', kind, id, ...(await work()) })
  } catch (error) {
    // Only a Failure is an expected outcome. Other errors pass on to operate, which marks the
    // whole installation as failed.
    if (!(error instanceof Failure)) throw error
    job.emit({ type: 'step_done', kind, id, status: 'failed', code: error.code, request_id: job.requestId })
  }
}

/**
 * The frame that installing, updating and removing share: check, mark as busy, run the steps, then
 * settle the status.
 */
function operate(
  call: AppCall,
  installation: Installation,
  change: Partial<Installation>,
  work: (job: AppJob) => Promise<void>,
) {
  // Both checks come before the first change, so a refused call leaves the installation as it was.
  // Nothing is awaited between the busy check and the new status, so two calls cannot both get
  // through.
  requireRunningWorkspace(call.state, call.bot)
  if (isInProgress(installation)) throw new Failure(409, 'app.busy')
  Object.assign(installation, { ...change, requestId: call.requestId, errorCode: undefined })
  // Has no effect for an installation that is already in the set, which lets a resumed one take
  // the same path as a new one.
  installations(call.state).add(installation)

  return startJob<AppStreamEvent>(call, async (job) => {
    const ids = { id: installation.appId, request_id: job.requestId }
    // When installing, this is already the version being set up. When updating, it is still the
    // old one, because the revision changes in the last step.
    job.emit({ type: 'started', ...ids, version: installedRelease(installation).version })
    try {
      await work(job)
    } catch (error) {
      Object.assign(installation, { status: 'failed', errorCode: 'app.operation_failed' })
      throw error
    }
    // Cleared first, so that the record derives the status from tools and connections. A failed
    // tool step therefore ends as `partial` and not as `failed`.
    installation.status = ''
    const { status, version } = installationRecord(job.state, installation)
    job.emit({
      type: 'done',
      ...ids,
      version,
      status: installations(job.state).has(installation) ? status : 'removed',
    })
  })
}

/** Installs what is still missing of a release, and so also resumes an installation. */
export const setUpApp = (call: AppCall, installation: Installation, revision = installation.revision) =>
  operate(call, installation, { status: 'installing', revision }, async (job) => {
    // Read inside the job, after operate has stored the requested revision.
    const { dependencies, skills } = installedRelease(installation)
    const versionOf = (id: string) => toolCopies(job.state, job.botId).get(id)?.installed_version
    for (const required of requiredAppsOf(installation.appId)) {
      await step(job, 'app', required.app_id, () => {
        // An app that is already there is not turned into an automatic one, so it will not be
        // removed along with this app later.
        if (findInstallation(job.state, job.botId, required)) return { status: 'kept' }
        installations(job.state).add({ ...newInstallation(job.botId, required), isAutomatic: true })
        return { status: 'installed', version: required.version }
      })
    }
    // Prerequisites come first: for Notebook this runs `python`, then `notebook-kernel`.
    for (const id of withPrerequisites(dependencies)) {
      await step(job, 'dependency', id, async () => {
        // An older installed version is kept too; setting up an app does not update its tools.
        if (versionOf(id)) return { status: 'kept', version: versionOf(id) }
        // A failed step does not stop the loop, so a tool whose prerequisite failed has to be
        // refused here.
        if (!toolOf(id).requires.every(versionOf)) throw new Failure(409, 'app.prerequisite_failed')
        return { status: 'installed', version: await installTool(job, id) }
      })
    }
    await step(job, 'skills', installation.appId, () => ({
      status: skills.length > 0 ? 'installed' : 'skipped',
    }))
    // Only reports which connections are linked or need signing in; it opens none.
    for (const { type = '', status = '' } of connectorRefs(job.state, installation)) {
      await step(job, 'connector', type, () => ({ status }))
    }
  })

export const updateApp = (
  call: AppCall,
  installation: Installation,
  release: boolean,
  dependencies: string[],
) =>
  operate(call, installation, { status: 'updating' }, async (job) => {
    for (const id of dependencies) {
      await step(job, 'dependency', id, async () => ({
        status: 'updated',
        version: await installTool(job, id),
      }))
    }
    // The tools are updated by now. Without `release` the app stays at its revision.
    if (!release) return
    await step(job, 'app', installation.appId, () => {
      const { revision, version } = releaseOf(installation.registryId, installation.appId)
      installation.revision = revision
      return { status: 'updated', version }
    })
  })

export const removeApp = (call: AppCall, installation: Installation, withRequired: boolean) =>
  operate(call, installation, { status: 'removing' }, async (job) => {
    const { state, botId } = job
    // Taken before the first deletion, because the reasons to keep a tool depend on which tools
    // are still present.
    const preview = removalPreview(state, installation)
    await step(job, 'skills', installation.appId, () => ({ status: 'removed' }))
    for (const { id, action } of preview.dependencies) {
      await step(job, 'dependency', id, () => {
        if (action === 'keep') return { status: 'kept' }
        toolCopies(state, botId).delete(id)
        return { status: 'removed' }
      })
    }
    for (const { type, action } of preview.connectors) {
      await step(job, 'connector', type, () => {
        // Another app uses the connection, so only this app lets go of it.
        if (action === 'keep') return { status: 'unlinked' }
        removeConnection(
          state,
          botId,
          connectionsOf(state, botId).find((each) => each.connector_type === type),
        )
        return { status: 'disconnected' }
      })
    }
    // Removes just the records of these apps.
    for (const required of withRequired ? unreferencedApps(state, installation) : []) {
      await step(job, 'app', required.appId, () => {
        installations(state).delete(required)
        return { status: 'removed' }
      })
    }
    // Comes last: operate reports `removed` because the installation is gone from the set. If an
    // error ends the job earlier, the app stays listed as failed.
    installations(state).delete(installation)
  })
