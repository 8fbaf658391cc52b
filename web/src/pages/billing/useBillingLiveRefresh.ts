import { type QueryCache, useQueryCache } from '@pinia/colada'
import { useEventListener, useIntervalFn } from '@vueuse/core'
import { type MaybeRefOrGetter, onActivated, onDeactivated, onMounted, toValue, watch } from 'vue'
import { currentTeamId, getCurrentTeamId } from '@/lib/api-client'
import { refreshQueries } from '@/lib/refresh-queries'

const REFRESH_MS = 10_000
const LIVE_FOCUS_MIN_ELAPSED_MS = 2000

/** Lists refresh their newest page only: older pages must not move while they are being read. */
const MOVING_SLICES = [['wallet'], ['llm-usage'], ['wallet-transactions', 'latest'], ['promo-credits', 1]]
const SUBSCRIPTION_SLICES = [['subscriptions'], ['invoices']]

export function refreshLiveBillingSlices(
  queryCache: QueryCache,
  teamId: string,
  includeSubscriptionSlices: boolean,
) {
  if (!teamId) return
  const slices = includeSubscriptionSlices ? [...MOVING_SLICES, ...SUBSCRIPTION_SLICES] : MOVING_SLICES
  void refreshQueries(queryCache, ...slices.map((slice) => ['billing', teamId, ...slice]))
}

/** Keeps the figures that move by themselves current, while the page is on screen. */
export function useBillingLiveRefresh({
  includeSubscriptionSlices = false,
}: {
  includeSubscriptionSlices?: MaybeRefOrGetter<boolean>
} = {}) {
  const queryCache = useQueryCache()
  let isActive = false
  let refreshedAt = Date.now()
  const isOnScreen = () => isActive && document.visibilityState !== 'hidden'
  const timer = useIntervalFn(() => (isOnScreen() ? refresh() : timer.pause()), REFRESH_MS, {
    immediate: false,
  })

  function refresh() {
    refreshedAt = Date.now()
    refreshLiveBillingSlices(queryCache, getCurrentTeamId(), toValue(includeSubscriptionSlices))
  }

  function restartTimer() {
    timer.pause()
    if (isOnScreen()) timer.resume()
  }

  /** Restarts the interval when the page opens or the team changes, since both read everything anyway. */
  function countAsRefreshed() {
    refreshedAt = Date.now()
    restartTimer()
  }

  function activate() {
    if (isActive) return
    isActive = true
    countAsRefreshed()
  }

  /** A return to the window fires both of its events; the second finds a fresh read. */
  function onReturnOrLeave() {
    if (isOnScreen() && Date.now() - refreshedAt >= LIVE_FOCUS_MIN_ELAPSED_MS) refresh()
    restartTimer()
  }

  onMounted(activate)
  onActivated(activate)
  onDeactivated(() => {
    isActive = false
    timer.pause()
  })
  watch(currentTeamId, countAsRefreshed)
  useEventListener(document, 'visibilitychange', onReturnOrLeave)
  useEventListener(window, 'focus', onReturnOrLeave)
}
