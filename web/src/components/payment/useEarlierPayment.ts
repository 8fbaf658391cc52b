import { useQueryCache } from '@pinia/colada'
import { useIntervalFn } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { schedulePostSettlementBillingRefresh } from '@/composables/api/billing/billing-cache'
import { getCurrentTeamId } from '@/lib/api-client'
import { useOpenPayments } from './open-payments'
import type { PaySheetProps } from './pay-sheet-types'

/** A payer who reads that a payment hasn't arrived waits for it in the sheet. */
const ASK_EVERY_MS = 15_000

/**
 * What a pay sheet says of an earlier payment: that it may still go through, and later that it has ended. That can
 * happen in another window, and the click that was meant for the old state would now make a further payment.
 */
export function useEarlierPayment(sheet: PaySheetProps, onEnded: () => void) {
  const { t } = useI18n()
  const queryCache = useQueryCache()
  const openPayments = useOpenPayments()

  // For a top-up the host names the earlier payment itself, with its amount.
  const ofPlan = computed(() =>
    sheet.mode === 'one-time' ? undefined : openPayments.findForPlan(getCurrentTeamId()),
  )
  const named = computed(() => (sheet.open ? (sheet.openOrderKey ?? ofPlan.value?.intentId) : undefined))
  const isPaying = computed(() => !!(sheet.submitting || sheet.confirming || sheet.activeCheckout))
  const hasEnded = ref(false)

  watch([named, isPaying], ([now, isPayingNow], [former, wasPaying]) => {
    // A payment that ends while the sheet pays is the sheet's own, which reports it.
    if (!sheet.open || !former || now === former || isPayingNow || wasPaying) return
    hasEnded.value = true
    schedulePostSettlementBillingRefresh(queryCache, getCurrentTeamId())
    onEnded()
  })

  const asking = useIntervalFn(openPayments.askAll, ASK_EVERY_MS, {
    immediate: false,
    immediateCallback: true,
  })
  watch(
    () => sheet.open,
    (isOpen) => {
      hasEnded.value = false
      if (isOpen) asking.resume()
      else asking.pause()
    },
    { immediate: true },
  )

  return computed(() => {
    if (ofPlan.value?.isProcessing) return t('billing.checkoutReturn.stillProcessing')
    if (ofPlan.value) return t('billing.pay.openPayment')
    return hasEnded.value && !named.value ? t('billing.pay.openPaymentEnded') : ''
  })
}
