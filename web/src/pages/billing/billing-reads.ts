/** What the sections of the billing page share about their reads. */
import { useQueryCache, type UseQueryReturn } from '@pinia/colada'
import { computed, type Ref, ref, watch } from 'vue'
import { invalidateTeamBillingCache } from '@/composables/api/billing/billing-cache'
import type { Int64 } from '@/composables/api/billing/billing-types'
import { currentTeamId, getCurrentTeamId } from '@/lib/api-client'
import { isPlatformApiErrorReason } from '@/lib/platform-api'

/** Whether the server keeps this read from the user. Its section then hides instead of showing a failure. */
export const isForbidden = (error: unknown) =>
  isPlatformApiErrorReason(error, 'FINANCE_FORBIDDEN') ||
  isPlatformApiErrorReason(error, 'SUBSCRIPTION_FORBIDDEN')

/** Reads the whole page again. */
export function useBillingRefresh() {
  const queryCache = useQueryCache()
  return () => invalidateTeamBillingCache(queryCache, getCurrentTeamId())
}

/** A list in numbered pages. Another team starts at the first; a list that has shrunk moves to its last. */
export function useOffsetPages<Page extends { total?: Int64 }>(
  useRead: (page: Ref<number>, pageSize: Ref<number>) => UseQueryReturn<Page>,
) {
  const page = ref(1)
  const pageSize = ref(10)
  const { data, error, isLoading, refetch } = useRead(page, pageSize)
  const total = computed(() => Number(data.value?.total ?? 0))

  watch(currentTeamId, () => (page.value = 1), { flush: 'sync' })
  watch([total, isLoading], () => {
    const lastPage = Math.ceil(total.value / pageSize.value)
    if (!isLoading.value && lastPage > 0 && page.value > lastPage) page.value = lastPage
  })
  return { page, pageSize, total, data, error, isLoading, refetch }
}
