/** A one-time code that links a messaging account, watched until it is used or has expired. */
import type { UseQueryReturn } from '@pinia/colada'
import { type ChannelIdentityBinding, postUsersMeChannelLinks } from '@tavro/sdk'
import { toast } from '@tavro/ui'
import { useIntervalFn } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import { expiryByOwnClock } from '@/lib/expiry'
import { createGeneration } from '@/utils/generation'

const TICK_MS = 1000
const TICKS_PER_POLL = 3

type List = { items?: ChannelIdentityBinding[] }
const idsOf = (list: List | undefined) => (list?.items ?? []).map((item) => item.channel_identity_id)

export function useLinkCode(identities: Pick<UseQueryReturn<List>, 'data' | 'isLoading' | 'refetch'>) {
  const { t } = useI18n()
  const issuing = ref(false)
  /** Without an expiry, `expiresAtMs` is Infinity. */
  const code = shallowRef<{ token: string; expiresAtMs: number }>()
  const nowMs = ref(0)
  let knownIds: ReturnType<typeof idsOf> = []
  let ticks = 0
  const life = createGeneration()
  onScopeDispose(life.advance)

  const isExpired = computed(() => !!code.value && nowMs.value >= code.value.expiresAtMs)
  const countdown = computed(() => {
    const seconds = Math.ceil(Math.max(0, (code.value?.expiresAtMs ?? Infinity) - nowMs.value) / 1000)
    return Number.isFinite(seconds)
      ? `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
      : ''
  })

  function tick() {
    nowMs.value = Date.now()
    ticks += 1
    if (isExpired.value) ticker.pause()
    // Look once more after the expiry, for a code that was used in its final seconds.
    const isDue = isExpired.value || ticks % TICKS_PER_POLL === 0
    if (isDue && !identities.isLoading.value) void identities.refetch()
  }
  const ticker = useIntervalFn(tick, TICK_MS, { immediate: false })

  async function onIssue() {
    if (issuing.value) return
    const isAlive = life.begin()
    issuing.value = true
    try {
      // Compared with an old or failed list, accounts that were linked long ago would look new.
      const before = await identities.refetch(true)
      if (before.status !== 'success') throw before.error
      const { data, response } = await postUsersMeChannelLinks({ body: {}, throwOnError: true })
      if (!isAlive()) return
      knownIds = idsOf(before.data)
      const { token } = data
      code.value = token ? { token, expiresAtMs: expiryByOwnClock(data, response) || Infinity } : undefined
      nowMs.value = Date.now()
      ticks = 0
      if (code.value) ticker.resume()
    } catch (error) {
      toastApiError(error, t('settings.connectedAccounts.issueFailed'))
    } finally {
      issuing.value = false
    }
  }

  watch(identities.data, (list) => {
    if (!list || !code.value) return
    const ids = idsOf(list)
    const isLinked = ids.some((id) => !knownIds.includes(id))
    // An account that was removed meanwhile counts when it comes back.
    knownIds = ids
    if (!isLinked) return
    code.value = undefined
    ticker.pause()
    toast.success(t('settings.connectedAccounts.linked'))
  })

  const line = computed(() => (code.value ? `/link ${code.value.token}` : ''))
  return { issuing, line, isExpired, countdown, onIssue }
}
