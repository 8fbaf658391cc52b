import type {
  CheckoutDescriptor,
  PaymentInstrument,
  PaymentProviderOption,
} from '@/composables/api/billing/payment-types'

/** A subscription that a new method may pay, a top-up, or a subscription that only a saved method may pay. */
export type PayMode = 'recurring' | 'one-time' | 'recurring-existing-only'

export type PaySelection =
  | { kind: 'instrument'; key: string; instrument: PaymentInstrument }
  | { kind: 'provider'; key: string; provider: PaymentProviderOption }

export interface CheckoutMountResult {
  mountKind: string
  providerCode?: string
  intentId?: string
  consentId?: string
}

export interface BreakdownLine {
  key: string
  label: string
  value: string
  tone?: 'default' | 'muted' | 'strong' | 'success'
  dividerAbove?: boolean
}

export interface StateBanner {
  tone?: 'neutral' | 'warning' | 'destructive'
  title?: string
  description?: string
  error?: unknown
}

export interface PromoState {
  promoCode?: string
  appliedPromoSummary?: string
  appliedPromoDiscountText?: string
  promoBreakdownItems?: { key: string; label: string; amountText: string }[]
  promoError?: string
}

/** What is bought and for how much. The sheet passes it on to its review as it is. */
export interface OrderSummary extends PromoState {
  summaryTitle?: string
  summarySubtitle?: string
  formattedTotal?: string
  summaryLoading?: boolean
  strikethroughTotal?: string
  discountBadgeText?: string
  breakdownLines?: BreakdownLine[]
  breakdownFootnote?: string
  allowPromoCode?: boolean
  requiresPaymentMethod?: boolean
  stateLoading?: boolean
  /** Stands in place of the order, and blocks the payment. */
  stateBanner?: StateBanner | null
  showRetry?: boolean
  testIdPrefix?: string
}

/** The ways to pay could not be read, or not for this order. */
export interface MethodsFailure {
  text: string
  raw: unknown
  retrying: boolean
  /** Nothing is known to choose from. */
  isBlocking: boolean
}

export interface PaySheetProps extends OrderSummary {
  open?: boolean
  mode?: PayMode
  headerTitle?: string
  amountMinor?: number
  hasResolvedAmount?: boolean
  instruments?: PaymentInstrument[]
  providers?: PaymentProviderOption[]
  methodsFailure?: MethodsFailure
  preferredMandateId?: string
  allowAddMethod?: boolean
  /** A method that is added in the sheet pays the overdue invoice at once. */
  setupRetryOpenInvoice?: boolean
  submitError?: string
  submitErrorRaw?: unknown
  submitting?: boolean
  confirming?: boolean
  canSubmit?: boolean
  zeroDueCtaLabel?: string
  ctaLabelOverride?: string
  footerNotice?: string
  /** The step that the host's paying call has asked for. */
  activeCheckout?: CheckoutDescriptor | null
  actionHint?: string
  actionSubmitLabel?: string
  returnPath?: string
  savePaymentMethod?: boolean
}

/** The ways to pay, as both the review and the picker show them. */
export interface MethodOffer {
  mode: PayMode
  amountMinor: number
  hasResolvedAmount: boolean
  selection: PaySelection | null
  allInstruments: PaymentInstrument[]
  allProviders: PaymentProviderOption[]
  usableInstruments: PaymentInstrument[]
  disabledInstruments: PaymentInstrument[]
  channelProviders: PaymentProviderOption[]
  setupRetryOpenInvoice: boolean
  creatingSetupSession: boolean
  busy: boolean
}
