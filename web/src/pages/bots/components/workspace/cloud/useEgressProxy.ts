/** The proxy of one bot's cloud computer, followed until a change has taken effect. */
import { getBotsByBotIdContainerEgressProxy, type WorkspaceEgressProxy } from '@tavro/sdk'
import { useTimeoutFn } from '@vueuse/core'
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { parseTavroError } from '@/lib/api-error'
import { createGeneration } from '@/utils/generation'

const FOLLOW_UP_MS = 2000
const MAX_FOLLOW_UPS = 15
const REFRESH_MS = 10_000

export function useEgressProxy(botId: string, computerStatus: () => string, isEditing: () => boolean) {
  const proxy = shallowRef<WorkspaceEgressProxy>()
  const hidden = ref(true)
  const notReady = ref(false)
  const loading = ref(false)
  const loadFailure = shallowRef<unknown>()
  const reads = createGeneration()
  const followUp = useTimeoutFn(load, FOLLOW_UP_MS, { immediate: false })
  let followUps = 0

  function adopt(record: WorkspaceEgressProxy) {
    proxy.value = record
    hidden.value = false
    notReady.value = false
    loadFailure.value = undefined
    followUp.stop()
    if (!record.configured || record.state !== 'applying' || record.fault || followUps >= MAX_FOLLOW_UPS)
      return
    followUps += 1
    followUp.start()
  }

  function noteFailure(failure: unknown) {
    const code = parseTavroError(failure)?.code
    hidden.value = code === 'workspace_egress_proxy.unsupported' || code === 'workspace_not_found'
    if (hidden.value) proxy.value = undefined
    else if (code === 'workspace.not_ready') {
      notReady.value = true
      loadFailure.value = undefined
    } else loadFailure.value = failure
  }

  async function load() {
    const isCurrent = reads.supersede()
    loading.value = true
    try {
      const { data } = await getBotsByBotIdContainerEgressProxy({
        path: { bot_id: botId },
        throwOnError: true,
      })
      if (isCurrent()) adopt(data)
    } catch (failure) {
      if (isCurrent()) noteFailure(failure)
    } finally {
      if (isCurrent()) loading.value = false
    }
  }

  function takeChange(record: WorkspaceEgressProxy) {
    reads.advance()
    loading.value = false
    followUps = 0
    adopt(record)
  }

  watch(
    computerStatus,
    () => {
      followUps = 0
      void load()
    },
    { immediate: true },
  )
  useVisiblePoll(load, REFRESH_MS, { enabled: () => !!proxy.value?.configured && !isEditing() })
  onScopeDispose(reads.advance)

  return { proxy, hidden, notReady, loading, loadFailure, load, takeChange }
}
