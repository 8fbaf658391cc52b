/** What is known of one bot's workspace, and the reads that keep it current. */
import {
  type ContainerInfo,
  type ContainerRemoval,
  type ContainerSnapshot,
  getBotsByBotIdContainer,
  getBotsByBotIdContainerMetrics,
  getBotsByBotIdContainerSnapshots,
  type WorkspaceMetrics,
} from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { promiseTimeout } from '@vueuse/core'
import { computed, ref, shallowRef } from 'vue'
import { apiErrorStatus } from '@/lib/api-error'
import { toastApiError } from '@/lib/api-error-toast'
import type { useCapabilitiesStore } from '@/store/capabilities'
import { createGeneration } from '@/utils/generation'

/**
 * The wait before each read of a removal under way, in milliseconds. It comes before the read, so
 * followRemoval sends nothing in its first 1.5 seconds.
 */
export const REMOVAL_POLL_INTERVAL_MS = 1500

/**
 * One of these fills `action` while it runs, and '' stands for none. Here 'recreate' has a meaning
 * of its own: it keeps the removal poll going with no tab open.
 */
export type ContainerAction =
  | 'create'
  | 'recreate'
  | 'start'
  | 'stop'
  | 'delete'
  | 'delete-preserve'
  | 'cancel-removal'
  | 'restore'
  | 'rollback'
  | 'snapshot'

export interface WorkspaceContext {
  /** Names bot and team in every call, so that running work stays with them whatever the page shows by then. */
  request: { path: { bot_id: string }; headers: Record<string, string>; throwOnError: true }
  capabilities: Pick<ReturnType<typeof useCapabilitiesStore>, 'cloudRuntime' | 'snapshotSupported' | 'load'>
  t: (key: string) => string
}

export type WorkspaceState = ReturnType<typeof createWorkspaceState>

export function createWorkspaceState(
  { request, capabilities, t }: WorkspaceContext,
  onRemoved: (image: string | undefined) => void,
) {
  // Shallow, so a change shows only when the whole record is replaced. Setting `removal` on the
  // present object would leave isRemoving and isBusy as they were, hence the copies in
  // containerGone and markRemoving.
  const container = shallowRef<ContainerInfo>()
  const isMissing = ref(false)
  const isLoading = ref(false)
  const loadFailure = shallowRef<unknown>()
  const metrics = shallowRef<WorkspaceMetrics>()
  const metricsLoading = ref(false)
  const showsRebuildPrompt = ref(false)
  /** Undefined until the list has been read, and after a failed read. */
  const snapshots = shallowRef<ContainerSnapshot[]>()
  const snapshotsError = shallowRef<unknown>()
  const snapshotsLoading = ref(false)
  const action = ref<ContainerAction | ''>('')
  /** The bot itself is being created or deleted. */
  const isBotPending = ref(false)
  /** How many tabs show this workspace. */
  const viewers = ref(0)
  /** A recreation keeps the old workspace on screen until the new one is there. */
  const keepsRemovedRecord = ref(false)

  // A removal in the state 'failed' does not count, so it ends the poll and leaves the workspace
  // free for another action.
  const isRemoving = computed(() => container.value?.removal?.state === 'removing')
  const isBusy = computed(() => isLoading.value || action.value !== '' || isRemoving.value)

  const loads = createGeneration()
  const containerReads = createGeneration()
  const metricReads = createGeneration()
  const snapshotReads = createGeneration()
  let followingRemoval: Promise<void> | undefined

  // Reads the record. A 404 is an answer here, not an error; other failures go to the caller, as
  // the poll passes over them and loadContainerData keeps them for the tab.
  async function loadContainer() {
    const isCurrent = containerReads.supersede()
    try {
      const { data } = await getBotsByBotIdContainer(request)
      if (!isCurrent()) return
      container.value = data
      isMissing.value = false
      // The poll comes through here with every read it makes. That starts no second loop, because
      // followRemoval hands back the promise that is already running.
      if (isRemoving.value) void followRemoval()
    } catch (failure) {
      if (!isCurrent()) return
      if (apiErrorStatus(failure) !== 404) throw failure
      containerGone()
    }
  }

  function containerGone() {
    const last = container.value
    // Dropping the removal from the copy makes isRemoving false, which ends the poll. isMissing
    // stays false, and neither the form nor the user hears of a removal that is just one step of a
    // recreation.
    if (last && keepsRemovedRecord.value) {
      container.value = { ...last, removal: undefined }
      return
    }
    container.value = undefined
    snapshots.value = undefined
    takeMetrics(undefined)
    isMissing.value = true
    // Only a workspace last seen as 'removing' is reported as deleted. A 404 on the first read,
    // when there is no earlier record, passes in silence.
    if (last?.removal?.state !== 'removing') return
    onRemoved(last.image)
    toast.success(t(removedText(last.removal)))
  }

  function removedText({ preserve_data }: ContainerRemoval) {
    if (!preserve_data) return 'bots.container.deleteSuccess'
    return capabilities.cloudRuntime
      ? 'bots.container.cloudVolume.deletePreserveSuccess'
      : 'bots.container.deletePreserveSuccess'
  }

  /** Marks the workspace once the server has accepted a deletion. An earlier read must not take the mark away. */
  function markRemoving(preserveData: boolean) {
    if (!container.value) return
    containerReads.advance()
    container.value = { ...container.value, removal: { state: 'removing', preserve_data: preserveData } }
    void followRemoval()
  }

  function followRemoval(): Promise<void> {
    // Callers share one loop, and whoever awaits the promise waits for the same end. Clearing it
    // afterwards lets a later removal start a new loop.
    followingRemoval ??= readUntilRemoved().finally(() => {
      followingRemoval = undefined
    })
    return followingRemoval
  }

  async function readUntilRemoved() {
    // Without a viewer or a recreation nobody needs the end, so the loop stops although the
    // removal goes on. A tab that opens later reads the record, and that read starts the loop
    // again.
    const isAwaited = () => isRemoving.value && (viewers.value > 0 || action.value === 'recreate')
    while (isAwaited()) {
      await promiseTimeout(REMOVAL_POLL_INTERVAL_MS)
      try {
        // Asked again because things may change during the wait: if the only tab closes, viewers
        // goes from 1 to 0, no request is sent and the loop ends.
        if (isAwaited()) await loadContainer()
      } catch (failure) {
        // The next read may succeed, unless the user has been signed out.
        if (apiErrorStatus(failure) === 401) return
      }
    }
    if (isMissing.value) void loadContainerMetrics(false)
  }

  // Every change of the metrics goes through here. Advancing the generation discards reads still
  // on their way, and since a discarded read leaves metricsLoading alone, the flag has to be
  // cleared here.
  function takeMetrics(next: WorkspaceMetrics | undefined) {
    metricReads.advance()
    metrics.value = next
    metricsLoading.value = false
    // Looks at the container as it is now, so the record must be read before the metrics.
    // Otherwise a workspace that needs a rebuild would get no prompt.
    showsRebuildPrompt.value = next?.resource_limits?.requires_recreate === true && !!container.value
  }

  async function loadContainerMetrics(showLoadingToast: boolean) {
    const isCurrent = metricReads.supersede()
    metricsLoading.value = true
    try {
      const { data } = await getBotsByBotIdContainerMetrics(request)
      if (isCurrent()) takeMetrics(data)
    } catch (failure) {
      if (!isCurrent()) return
      takeMetrics(undefined)
      if (showLoadingToast) toastApiError(failure, t('bots.container.metricsLoadFailed'))
    }
  }

  /** For the poll: the last readings stay when this fails. */
  async function refreshContainerMetricsSilently() {
    // Raises no loading flag and lets a failure through to the poll. If other metrics are taken in
    // the meantime, this older answer is dropped.
    const isCurrent = metricReads.begin()
    const { data } = await getBotsByBotIdContainerMetrics(request)
    if (isCurrent()) takeMetrics(data)
  }

  async function loadSnapshots() {
    // Comes before the early return, so that an older read cannot fill the list again after it was
    // emptied for want of a workspace or of snapshot support.
    const isCurrent = snapshotReads.supersede()
    snapshotsLoading.value = !!container.value && capabilities.snapshotSupported
    if (!snapshotsLoading.value) {
      snapshots.value = undefined
      return
    }
    try {
      const { data } = await getBotsByBotIdContainerSnapshots(request)
      // An answer without a list becomes an empty one, since undefined would mean that nothing has
      // been read.
      if (isCurrent()) snapshots.value = data.snapshots ?? []
    } catch (failure) {
      if (!isCurrent()) return
      snapshots.value = undefined
      snapshotsError.value = failure
    } finally {
      if (isCurrent()) snapshotsLoading.value = false
    }
  }

  /** False when the record could not be read. */
  async function loadContainerData(showLoadingToast: boolean): Promise<boolean> {
    const isCurrent = loads.supersede()
    isLoading.value = true
    try {
      // The order matters: loadSnapshots asks for both snapshotSupported and the container, and
      // takeMetrics asks for the container. The last two reads deal with their own failures, so
      // they cannot turn the result into false.
      await capabilities.load()
      await loadContainer()
      loadFailure.value = undefined
      await Promise.all([loadContainerMetrics(showLoadingToast), loadSnapshots()])
      return true
    } catch (failure) {
      loadFailure.value = failure
      // Without an earlier read, the tab shows the failure itself.
      const showsEarlierRead = !!container.value || isMissing.value
      if (showLoadingToast && showsEarlierRead) toastApiError(failure, t('bots.container.loadFailed'))
      return false
    } finally {
      // A load that has been overtaken leaves the flag to the newer one, which is still running.
      if (isCurrent()) isLoading.value = false
    }
  }

  return {
    container,
    isMissing,
    isLoading,
    loadFailure,
    metrics,
    metricsLoading,
    showsRebuildPrompt,
    snapshots,
    snapshotsError,
    snapshotsLoading,
    action,
    isBotPending,
    viewers,
    keepsRemovedRecord,
    isRemoving,
    isBusy,
    /** No action may begin. */
    isLocked: computed(() => isBusy.value || isBotPending.value),
    hasPreservedData: computed(
      () => !capabilities.cloudRuntime && container.value?.has_preserved_data === true,
    ),
    markRemoving,
    followRemoval,
    takeMetrics,
    refreshContainerMetricsSilently,
    loadSnapshots,
    loadContainer,
    loadContainerData,
  }
}
