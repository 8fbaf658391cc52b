/** What can be done to a workspace that exists: one action at a time, each ending in a toast. */
import {
  type ContainerSnapshot,
  deleteBotsByBotIdContainer,
  postBotsByBotIdContainerDataRestore,
  postBotsByBotIdContainerRemovalCancel,
  postBotsByBotIdContainerSnapshots,
  postBotsByBotIdContainerSnapshotsRollback,
  postBotsByBotIdContainerStart,
  postBotsByBotIdContainerStop,
} from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { ref } from 'vue'
import { doneOrFound } from '@/lib/api-error'
import { titleAbout } from '@/lib/api-error-text'
import { toastApiError } from '@/lib/api-error-toast'
import { canRollbackSnapshot, snapshotDisplayName, snapshotKey } from './snapshot-rules'
import type { ContainerAction, WorkspaceContext, WorkspaceState } from './workspace-state'

const ACTION_NAMES: Record<ContainerAction, string> = {
  create: 'bots.container.actions.create',
  recreate: 'bots.container.legacyRecreate',
  start: 'bots.container.actions.start',
  stop: 'bots.container.actions.stop',
  delete: 'bots.container.actions.delete',
  'delete-preserve': 'bots.container.actions.delete',
  'cancel-removal': 'bots.container.removal.cancel',
  restore: 'bots.container.actions.restoreData',
  rollback: 'bots.container.actions.rollback',
  snapshot: 'bots.container.refactored.snapshotNew',
}

export type WorkspaceActions = ReturnType<typeof createWorkspaceActions>

export function createWorkspaceActions({ request, t }: WorkspaceContext, state: WorkspaceState) {
  const snapshotName = ref('')
  const rollbackVersion = ref<number>()

  /** Resolves to whether the action succeeded. */
  async function runContainerAction(action: ContainerAction, operation: () => Promise<string | undefined>) {
    const hasSubject = action === 'create' || state.container.value !== undefined
    if (!hasSubject || state.action.value || state.isBotPending.value) return false
    state.action.value = action
    try {
      const successKey = await operation()
      if (successKey) toast.success(t(successKey))
      return true
    } catch (failure) {
      toastApiError(failure, titleAbout(t(ACTION_NAMES[action]), t('bots.container.actionFailed')))
      // The action may have succeeded all the same, or the workspace may be gone.
      if (state.container.value) state.loadContainer().catch(() => {})
      return false
    } finally {
      state.action.value = ''
    }
  }

  const runAndReload = (action: ContainerAction, call: () => Promise<unknown>, successKey: string) =>
    runContainerAction(action, async () => {
      await call()
      await state.loadContainerData(false)
      return successKey
    })

  /** If only the answer was lost, the record shows that the action was done. */
  const unlessDone = (call: Promise<unknown>, isDone: () => boolean) =>
    doneOrFound(call, async () => {
      await state.loadContainer()
      return isDone() || undefined
    })
  const isRunning = () => state.container.value?.task_running === true

  async function requestRemoval(preserveData: boolean): Promise<undefined> {
    const query = preserveData ? { preserve_data: true } : undefined
    await unlessDone(
      deleteBotsByBotIdContainer({ ...request, query }),
      () => state.isRemoving.value || state.isMissing.value,
    )
    state.markRemoving(preserveData)
  }

  /** If only the answer was lost, the call has left a new snapshot. */
  function unlessTaken(call: Promise<unknown>, isMade: (snapshot: ContainerSnapshot) => boolean) {
    const former = state.snapshots.value?.map(snapshotKey)
    return doneOrFound(call, async () => {
      await state.loadSnapshots()
      const added = state.snapshots.value?.filter((each) => former?.includes(snapshotKey(each)) === false)
      return added?.find(isMade)
    })
  }

  const handleCreateSnapshot = () =>
    runContainerAction('snapshot', async () => {
      const name = snapshotName.value.trim()
      await unlessTaken(
        postBotsByBotIdContainerSnapshots({ ...request, body: { snapshot_name: name } }),
        (snapshot) => !name || snapshotDisplayName(snapshot) === name,
      )
      snapshotName.value = ''
      await state.loadSnapshots()
      return 'bots.container.snapshotSuccess'
    })

  async function handleRollbackSnapshot(snapshot: ContainerSnapshot) {
    if (!canRollbackSnapshot(snapshot)) return
    const { version } = snapshot
    rollbackVersion.value = version
    const rollBack = () =>
      unlessTaken(
        postBotsByBotIdContainerSnapshotsRollback({ ...request, body: { version } }),
        ({ source }) => source === 'rollback',
      )
    await runAndReload('rollback', rollBack, 'bots.container.rollbackSuccess')
    rollbackVersion.value = undefined
  }

  return {
    snapshotName,
    rollbackVersion,
    runContainerAction,
    requestRemoval,
    handleCreateSnapshot,
    handleRollbackSnapshot,
    handleStartContainer: () =>
      runAndReload(
        'start',
        () => unlessDone(postBotsByBotIdContainerStart(request), isRunning),
        'bots.container.startSuccess',
      ),
    handleStopContainer: () =>
      runAndReload(
        'stop',
        () => unlessDone(postBotsByBotIdContainerStop(request), () => !isRunning()),
        'bots.container.stopSuccess',
      ),
    /** The success is announced when the server has finished the removal. */
    handleDeleteContainer: (preserveData: boolean) =>
      runContainerAction(preserveData ? 'delete-preserve' : 'delete', () => requestRemoval(preserveData)),
    handleCancelRemoval: () =>
      runAndReload(
        'cancel-removal',
        () =>
          unlessDone(
            postBotsByBotIdContainerRemovalCancel(request),
            () => !state.isRemoving.value && !state.isMissing.value,
          ),
        'bots.container.removal.cancelSuccess',
      ),
    handleRestorePreservedData: () =>
      runAndReload(
        'restore',
        () => postBotsByBotIdContainerDataRestore(request),
        'bots.container.restoreSuccess',
      ),
  }
}
