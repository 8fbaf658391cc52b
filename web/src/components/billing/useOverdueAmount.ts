import { computed } from 'vue'
import { formatMoney } from '@/composables/api/billing/billing-formatters'
import type { Subscription } from '@/composables/api/billing/billing-types'
import { resolvePastDueInvoiceAmount } from '@/composables/api/billing/subscription-rules'
import { useInvoices } from '@/composables/api/useBilling'

/** What paying a past-due subscription will charge. */
export function useOverdueAmount(
  subscription: () => Subscription | null | undefined,
  enabled: () => boolean,
) {
  const isWanted = () => enabled() && !!subscription()
  const invoices = useInvoices(1, 10, isWanted)
  // The plan's price knows of no discount or tax: without the invoices, no amount is better than a wrong one.
  const amount = computed(() => {
    const list = invoices.error.value ? undefined : invoices.data.value?.invoices
    return list && subscription() ? resolvePastDueInvoiceAmount(list, subscription()) : null
  })
  return {
    cents: computed(() => amount.value?.cents),
    text: computed(() => (amount.value ? formatMoney(amount.value.cents, amount.value.currency) : '')),
    isLoading: computed(() => isWanted() && !invoices.data.value && !invoices.error.value),
  }
}
