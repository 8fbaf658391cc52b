/** The server's price for a new subscription, with the promotion code that is being typed. */
import { refDebounced } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import type { BreakdownLine, PaySheetProps } from '@/components/payment/pay-sheet-types'
import { centsOf, formatMoney, formatPercentOff } from '@/composables/api/billing/billing-formatters'
import type { Int64, StorefrontCard } from '@/composables/api/billing/billing-types'
import type { QuotedDiscount } from '@/composables/api/billing/payment-types'
import { basisPointsOff } from '@/composables/api/billing/subscription-discounts'
import { previewSubscriptionCheckout } from '@/composables/api/useSubscriptionBilling'
import { getCurrentTeamId } from '@/lib/api-client'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { isPlatformApiErrorReason } from '@/lib/platform-api'
import { useQuery } from '@/lib/query'

const PROMO_DEBOUNCE_MS = 350
/**
 * Reasons that concern the code itself and not the quote as a whole. An error outside this list
 * goes to the banner with a retry instead of below the code field.
 */
const PROMO_REASONS = [
  'INVALID_OR_EXPIRED',
  'EXHAUSTED',
  'FIRST_TIME_ONLY',
  'MIN_SUBTOTAL_NOT_MET',
  'NOT_APPLICABLE',
  'RATE_LIMITED',
]

const isPromoError = (error: unknown) =>
  PROMO_REASONS.some((reason) => isPlatformApiErrorReason(error, `PROMOTION_CODE_${reason}`))

/**
 * Keeps two previews, one of the plain order and one with the code, and shows the second only once
 * it has succeeded. `card` and `enabled` are getters, so the queries follow the caller's state.
 */
export function useCheckoutQuote(card: () => StorefrontCard | null | undefined, enabled: () => boolean) {
  const { t } = useI18n()
  const promoCode = ref('')
  const typedCode = computed(() => promoCode.value.trim())
  const settledCode = refDebounced(typedCode, PROMO_DEBOUNCE_MS)
  /** The code to quote, once typing has paused. Clearing the field takes effect at once. */
  const quotedCode = computed(() => typedCode.value && settledCode.value)
  // Holds a rejection that came from the checkout itself, after the preview had accepted the code.
  // The watcher below clears it on the next keystroke, which lets the edited code be quoted and
  // applied again.
  const submitPromoError = ref('')
  watch(promoCode, () => (submitPromoError.value = ''))

  const order = computed(() => ({
    planId: card()?.target_plan_id ?? '',
    billingInterval: card()?.period_iso8601 ?? '',
  }))

  // Builds one preview query. Passing `code` makes it the promotion variant, which stays disabled
  // while the code is empty. The plain variant has an undefined code, which passes the `!== ''`
  // check.
  const usePreview = (slice: string, code?: () => string) =>
    useQuery(() => {
      const teamId = getCurrentTeamId()
      const { planId, billingInterval } = order.value
      const promotionCode = code?.()
      // The key holds the team, the plan, the interval and the code, so a quote for one order is
      // never shown for another.
      return {
        key: ['billing', teamId, slice, planId, billingInterval, ...(code ? [code()] : [])],
        enabled: enabled() && !!planId && !!billingInterval && promotionCode !== '',
        // A refetch when the user returns from copying a code would disable the button under the pointer.
        refetchOnWindowFocus: false,
        query: () => previewSubscriptionCheckout({ planId, billingInterval, promotionCode }, teamId),
      }
    })
  const base = usePreview('checkout-preview')
  const promo = usePreview('checkout-preview-promo', () => quotedCode.value)

  const describePromoError = (error: unknown) =>
    resolveApiErrorMessage(error, t('billing.checkout.promoInvalid'))
  // Ignores the promotion query's last error once the field is empty, since the query may still
  // hold one from a code that has been cleared.
  const promoFailure = computed(() => (quotedCode.value ? promo.error.value : null))
  const promoError = computed(
    () =>
      submitPromoError.value ||
      (isPromoError(promoFailure.value) ? describePromoError(promoFailure.value) : ''),
  )
  // A code counts as applied only with a quote and without a promotion error. When the checkout
  // rejects the code, this becomes empty, and both `quote` and `quotedOrder` fall back to the
  // plain order together.
  const appliedCode = computed(() => (promo.data.value && !promoError.value ? quotedCode.value : ''))
  // While a code is being quoted, the plain price stays visible, but `isLoading` keeps it from
  // being submitted.
  const quote = computed(() => (appliedCode.value ? promo.data.value : base.data.value))
  /** True while a typed code has no quote yet, too: only a price that was shown may be charged. */
  const isLoading = computed(
    () =>
      base.isLoading.value ||
      typedCode.value !== quotedCode.value ||
      (!!quotedCode.value && promo.isLoading.value),
  )
  // A rejected code is not a failure of the quote: its message goes below the field and the plain
  // price can still be bought. Any other promotion error comes before an error of the plain
  // preview.
  const failure = computed(
    () => (isPromoError(promoFailure.value) ? null : promoFailure.value) ?? base.error.value,
  )

  const money = (amount: Int64 | undefined) =>
    formatMoney(amount, quote.value?.currency || card()?.currency_code, quote.value?.currency_decimal_places)

  function discountLabel(discount: QuotedDiscount): string {
    const name = discount.coupon_name || t('billing.checkout.discount')
    const percent = basisPointsOff(discount) && formatPercentOff(basisPointsOff(discount))
    // Empty parts drop out, so a discount with neither code nor percentage shows its bare name,
    // without brackets.
    const details = [discount.promotion_code?.trim(), percent].filter(Boolean).join(' · ')
    return details ? `${name} (${details})` : name
  }

  function breakdown(): BreakdownLine[] {
    const { subtotal_minor, discount_minor, tax_minor, amount_due_minor } = quote.value ?? {}
    const adjustments: BreakdownLine[] = []
    if (centsOf(discount_minor) > 0) {
      const value = `-${money(discount_minor)}`
      adjustments.push({ key: 'discount', label: t('billing.checkout.discount'), value, tone: 'success' })
    }
    if (centsOf(tax_minor) > 0) {
      adjustments.push({
        key: 'tax',
        label: t('billing.checkout.tax'),
        value: money(tax_minor),
        tone: 'muted',
      })
    }
    // Without a discount or tax there is nothing to explain, and the total stands alone. With
    // either one, the subtotal goes first and the amount due last, below a divider.
    if (adjustments.length === 0) return []
    const due = money(amount_due_minor)
    return [
      { key: 'subtotal', label: t('billing.checkout.subtotal'), value: money(subtotal_minor), tone: 'muted' },
      ...adjustments,
      {
        key: 'due',
        label: t('billing.checkout.amountDueNow'),
        value: due,
        tone: 'strong',
        dividerAbove: true,
      },
    ]
  }

  const summary = computed(() => {
    const discounts = quote.value?.discount_breakdown ?? []
    const discountText =
      centsOf(quote.value?.discount_minor) > 0 ? `-${money(quote.value?.discount_minor)}` : ''
    // A code that was accepted but brings neither a discount entry nor a deducted amount isn't
    // presented as applied, so the user is not told of a saving that the total doesn't show.
    const isApplied = !!appliedCode.value && (discounts.length > 0 || !!discountText)
    const error = failure.value
    // `canSubmit` needs a quote and no pending load, but not the absence of a promotion error.
    // `discountText` is empty without a discount, which also empties the struck-through total.
    return {
      formattedTotal: quote.value ? money(quote.value.amount_due_minor) : '',
      amountMinor: centsOf(quote.value?.amount_due_minor),
      hasResolvedAmount: !!quote.value,
      summaryLoading: isLoading.value,
      strikethroughTotal: discountText && money(quote.value?.subtotal_minor),
      discountBadgeText: discountText,
      breakdownLines: breakdown(),
      promoCode: promoCode.value,
      appliedPromoSummary: isApplied ? (discounts[0] ? discountLabel(discounts[0]) : appliedCode.value) : '',
      appliedPromoDiscountText: isApplied ? discountText : '',
      promoBreakdownItems: discounts.map((discount) => ({
        key: `${discount.coupon_id}-${discount.sequence_order}`,
        label: discountLabel(discount),
        amountText: `-${money(discount.deducted_minor)}`,
      })),
      promoError: promoError.value,
      stateBanner: error && {
        description: resolveApiErrorMessage(error, t('billing.checkout.previewFailed')),
        error,
      },
      showRetry: !!error,
      canSubmit: !!quote.value && !isLoading.value,
    } satisfies PaySheetProps
  })

  return {
    promoCode,
    quote,
    summary,
    /** The order whose price is shown. */
    quotedOrder: computed(() => ({ ...order.value, promotionCode: appliedCode.value })),
    // The plain preview is fetched again in either case, the promotion preview only when there is
    // a code to quote. Otherwise an empty string goes into `Promise.all`, which passes it through.
    retry: () => Promise.all([base.refetch(), quotedCode.value && promo.refetch()]),
    /** Returns whether the checkout failed because of its code, and shows that below the code. */
    takePromoError(error: unknown): boolean {
      // Setting the message also withdraws the applied code, so the price returns to that of the
      // plain order. Other errors leave the state alone and are for the caller to handle.
      if (isPromoError(error)) submitPromoError.value = describePromoError(error)
      return isPromoError(error)
    },
  }
}
