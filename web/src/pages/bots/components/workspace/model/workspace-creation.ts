/** Creates a workspace, or deletes it and creates it anew with its data. */
import type { ContainerCreateRequest, ContainerCreateStreamEvent, ContainerLayerStatus } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { ref, shallowRef } from 'vue'
import { postBotsByBotIdContainerStream } from '@/composables/api/useContainerStream'
import { apiErrorStatus, UserFacingError } from '@/lib/api-error'
import type { CreateForm } from './create-form'
import type { WorkspaceActions } from './workspace-actions'
import type { WorkspaceContext, WorkspaceState } from './workspace-state'

export interface ContainerCreateProgress {
  phase: 'preserving' | 'pulling' | 'creating' | 'restoring'
  layers?: ContainerLayerStatus[]
}

interface Collaborators {
  state: WorkspaceState
  actions: WorkspaceActions
  form: CreateForm
  onCreated: () => void
}

export function createWorkspaceCreation(
  { request, capabilities, t }: WorkspaceContext,
  { state, actions, form, onCreated }: Collaborators,
) {
  const progress = shallowRef<ContainerCreateProgress>()
  /** The last stream ended without a result, so its build may still be running. */
  const isOutcomeOpen = ref(false)

  function applyCreateContainerEvent(event: ContainerCreateStreamEvent) {
    if (event.type === 'error') throw new Error('Workspace creation failed', { cause: event })
    if (event.type === 'creating' || event.type === 'restoring') progress.value = { phase: event.type }
    else if (event.type === 'pull_progress') progress.value = { phase: 'pulling', layers: event.layers }
    else if (event.type !== 'complete') progress.value = { phase: 'pulling' }
  }

  /** Never throws, since the workspace has to be read again whichever way the stream ended. */
  async function createContainerSSE(body: ContainerCreateRequest) {
    const outcome = { isComplete: false, dataRestored: false, failure: undefined as unknown }
    progress.value = { phase: 'pulling' }
    let hasResult = false
    try {
      const { stream } = await postBotsByBotIdContainerStream({ ...request, body })
      for await (const event of stream) {
        hasResult ||= event.type === 'complete' || event.type === 'error'
        applyCreateContainerEvent(event)
        if (event.type !== 'complete') continue
        outcome.isComplete = true
        outcome.dataRestored ||= event.container.data_restored === true
      }
    } catch (failure) {
      // A connection that breaks after "complete" has lost nothing.
      if (!outcome.isComplete) outcome.failure = failure
      const status = apiErrorStatus(failure) ?? 0
      hasResult ||= status >= 400 && status < 500
    }
    isOutcomeOpen.value = !hasResult
    return outcome
  }

  /** Throws unless the workspace exists afterwards. */
  async function build(body: ContainerCreateRequest) {
    const { isComplete, dataRestored, failure } = await createContainerSSE(body)
    state.keepsRemovedRecord.value = false
    const isRead = await state.loadContainerData(false)
    // Without a fresh record, the one on screen is that of the deleted workspace.
    if (!isRead) state.container.value = undefined
    if (!isRead && isComplete) state.isMissing.value = false
    const exists = isRead ? state.container.value !== undefined : isComplete
    if (exists) isOutcomeOpen.value = false
    if (failure || !exists) throw failure ?? new UserFacingError(t('errors.workspace_create_failed'))
    onCreated()
    return dataRestored
  }

  /** For the poll: finds the workspace of a build that outlived its stream. */
  async function lookForLateWorkspace() {
    await state.loadContainer()
    if (!state.container.value || !isOutcomeOpen.value) return
    isOutcomeOpen.value = false
    form.clear()
    onCreated()
    toast.success(t('bots.container.createSuccess'))
    await state.loadContainerData(false)
  }

  async function run(action: 'create' | 'recreate', operation: () => Promise<string | undefined>) {
    return actions.runContainerAction(action, async () => {
      try {
        return await operation()
      } finally {
        progress.value = undefined
        state.keepsRemovedRecord.value = false
      }
    })
  }

  const handleCreateContainer = () =>
    run('create', async () => {
      const isCloud = capabilities.cloudRuntime
      if (!isCloud && form.lacksDevices()) throw new UserFacingError(t('bots.container.gpuDevicesRequired'))
      const dataRestored = await build(isCloud ? { restore_data: false } : form.toRequest())
      form.clear()
      return dataRestored ? 'bots.container.createRestoreSuccess' : 'bots.container.createSuccess'
    })

  const handleRecreateContainer = () =>
    run('recreate', async () => {
      progress.value = { phase: 'preserving' }
      state.keepsRemovedRecord.value = true
      await actions.requestRemoval(true)
      await state.followRemoval()
      // The sign-in has ended meanwhile. The removal goes on, and its end is announced once the tab is read again.
      if (state.isRemoving.value) return undefined
      if (state.container.value?.removal)
        throw new UserFacingError(t('bots.container.removal.recreateStopped'))
      // If the build fails, the next attempt by hand begins with the same image.
      form.presetAfterRemoval(state.container.value?.image)
      // A cloud server attaches the kept disk by itself.
      await build({ restore_data: !capabilities.cloudRuntime })
      form.clear()
      return 'bots.container.legacyRecreateSuccess'
    })

  return { progress, isOutcomeOpen, lookForLateWorkspace, handleCreateContainer, handleRecreateContainer }
}
