import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { useI18n } from 'vue-i18n'
import { schedulePostSettlementBillingRefresh } from '@/composables/api/billing/billing-cache'

/** Says that a payment may still go through, so that the payer doesn't make it again, and keeps the figures fresh. */
export function useUnknownOutcome(isTopUp: () => boolean = () => false) {
  const { t } = useI18n()
  const queryCache = useQueryCache()
  return (teamId: string) => {
    schedulePostSettlementBillingRefresh(queryCache, teamId)
    toast.info(
      t(isTopUp() ? 'billing.topUp.return.stillProcessing' : 'billing.checkoutReturn.stillProcessing'),
    )
  }
}
