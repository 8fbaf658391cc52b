/** Follows the rebuild of one bot's cloud computer, and sends the user's decisions. */
import {
  getBotsByBotIdContainerRebuild,
  getBotsByBotIdContainerRebuildOptions,
  postBotsByBotIdContainerRebuild,
  postBotsByBotIdContainerRebuildActions,
  type WorkspaceRebuild,
  type WorkspaceRebuildOptions,
} from '@tavro/sdk'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { bytesPerGiB } from '@/utils/computer-capacity'
import { createGeneration } from '@/utils/generation'
import { randomUUID } from '@/utils/random-uuid'

const FOLLOW_UP_MS = 3000
const ENDED_STATES = new Set(['SUCCEEDED', 'CANCELLED', 'FAILED'])
export const MAX_DISK_GIB = 100

export type RebuildStep = 'start' | 'activate' | 'cancel' | 'cleanup'

export function useWorkspaceRebuild(botId: string, onActivated: () => void) {
  const request = { path: { bot_id: botId }, throwOnError: true as const }
  const record = shallowRef<WorkspaceRebuild>()
  const options = shallowRef<WorkspaceRebuildOptions>()
  const classCode = ref('')
  const diskGiB = ref(20)
  const isBusy = ref(false)
  const loadFailure = shallowRef<unknown>()
  const failedStep = shallowRef<{ step: RebuildStep; failure: unknown }>()
  /** The id of the next request, kept until the server answers, so that it can recognise a retry as a duplicate. */
  let requestId = ''
  // Another choice is another request, or the server would answer with the computer that was chosen before.
  watch([classCode, diskGiB], () => {
    requestId = ''
  })
  let isDisposed = false

  const isPending = computed(() => !!record.value?.rebuild_id && !ENDED_STATES.has(record.value.state ?? ''))
  const target = computed(() => options.value?.targets?.[0])
  const classes = computed(() =>
    (target.value?.classes ?? []).flatMap(({ code, name }) => (code ? [{ code, label: name || code }] : [])),
  )
  const showsForm = computed(
    () => !!options.value?.available && !isPending.value && record.value?.state !== 'SUCCEEDED',
  )
  const canStart = computed(() => {
    const size = diskGiB.value
    const isSizeValid = Number.isInteger(size) && size >= 1 && size <= MAX_DISK_GIB
    return showsForm.value && !!target.value?.provider_id && !!classCode.value && isSizeValid && !isBusy.value
  })

  const reads = createGeneration()
  const isFollowed = computed(() => isPending.value || !!record.value?.source_retained || !!loadFailure.value)
  useVisiblePoll(() => read(false), FOLLOW_UP_MS, { enabled: isFollowed })
  onScopeDispose(() => {
    isDisposed = true
    reads.advance()
  })

  async function read(isInitial: boolean) {
    const isCurrent = reads.supersede()
    try {
      const latest = await getBotsByBotIdContainerRebuild(request)
      if (!isCurrent()) return
      // Another window has begun another rebuild: "Retry" would switch to a computer that nobody has confirmed here.
      const isOther = latest.data.rebuild_id !== record.value?.rebuild_id
      if (isOther && failedStep.value?.step !== 'start') failedStep.value = undefined
      record.value = latest.data
      loadFailure.value = undefined
      if (isInitial || (!options.value && !isPending.value)) {
        const offer = await getBotsByBotIdContainerRebuildOptions(request)
        if (isCurrent()) takeOptions(offer.data)
      }
    } catch (failure) {
      if (isCurrent()) loadFailure.value = failure
    }
  }

  function takeOptions(offer: WorkspaceRebuildOptions) {
    options.value = offer
    if (!classes.value.some(({ code }) => code === classCode.value))
      classCode.value = classes.value[0]?.code ?? ''
  }

  function send(step: RebuildStep) {
    if (step !== 'start') {
      const body = { rebuild_id: record.value?.rebuild_id ?? '', action: step }
      return postBotsByBotIdContainerRebuildActions({ ...request, body })
    }
    requestId ||= randomUUID()
    const body = {
      request_id: requestId,
      target_provider_id: target.value?.provider_id ?? '',
      class_code: classCode.value,
      volume_capacity_bytes: diskGiB.value * bytesPerGiB,
    }
    return postBotsByBotIdContainerRebuild({ ...request, body })
  }

  async function run(step: RebuildStep) {
    if (step === 'start' ? !canStart.value : isBusy.value || !record.value?.rebuild_id) return
    isBusy.value = true
    failedStep.value = undefined
    try {
      const { data } = await send(step)
      if (isDisposed) return
      // A read from before this step would bring the former state back.
      reads.advance()
      record.value = data
      requestId = ''
      if (step === 'activate') onActivated()
    } catch (failure) {
      failedStep.value = { step, failure }
    } finally {
      isBusy.value = false
    }
    // Also after a failure: the new computer may be on its way all the same.
    if (step === 'start') void read(false)
  }

  function retry() {
    const step = failedStep.value?.step
    if (step && (step !== 'start' || showsForm.value)) return run(step)
    failedStep.value = undefined
    return read(true)
  }

  void read(true)

  return {
    record,
    classes,
    classCode,
    diskGiB,
    isBusy,
    isPending,
    canStart,
    loadFailure,
    actionFailure: computed(() => failedStep.value?.failure),
    isShown: computed(() => !!(options.value?.available || record.value?.rebuild_id || loadFailure.value)),
    showsForm,
    run,
    retry,
  }
}
