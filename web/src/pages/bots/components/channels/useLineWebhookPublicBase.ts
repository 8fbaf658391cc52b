import { getWebhookTunnelStatus, type WebhookTunnelStatus } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, shallowRef, toValue, watch } from 'vue'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { createGeneration } from '@/utils/generation'
import { trimmedText } from '@/utils/records'
import { normalizePublicWebhookBase } from '@/utils/webhook-public-base'

const POLL_MS = 5000

/** The origin at which LINE can reach the server, or the catalog key of the reason why there is none. */
export function useLineWebhookPublicBase(isLineWebhook: MaybeRefOrGetter<boolean>) {
  const tunnel = shallowRef<WebhookTunnelStatus>()
  const reads = createGeneration()

  async function refresh() {
    const isCurrent = reads.supersede()
    // A failed read has no data, and clears the address: it may no longer work.
    const { data } = await getWebhookTunnelStatus()
    if (isCurrent()) tunnel.value = data
  }
  const { isActive } = useVisiblePoll(refresh, POLL_MS, { enabled: isLineWebhook, immediate: true })
  watch(isActive, (isPolling) => isPolling || reads.advance(), { flush: 'sync' })

  const publicBase = computed(() => {
    const isReady = toValue(isLineWebhook) && tunnel.value?.status === 'ready'
    const reported = isReady ? trimmedText(tunnel.value?.public_base_url) : ''
    if (!reported) return { url: '', reason: 'missing' }
    const url = normalizePublicWebhookBase(reported)
    return { url, reason: url ? '' : 'invalid' }
  })

  const warningKey = computed(() => {
    if (!toValue(isLineWebhook) || publicBase.value.url) return ''
    if (publicBase.value.reason === 'invalid') return 'bots.channels.lineWebhookPublicBaseInvalid'
    if (!tunnel.value?.enabled) return 'bots.channels.lineWebhookPublicBaseMissing'
    return tunnel.value.status === 'starting'
      ? 'bots.channels.lineWebhookTunnelStarting'
      : 'bots.channels.lineWebhookTunnelUnavailable'
  })

  return { publicBase, warningKey }
}
