/** The control plane's records of payments. */
import type { Int64 } from './billing-types'

/** How one payment is completed with its provider: in an embedded element, or on a hosted page. */
export interface CheckoutDescriptor {
  mount_kind?: string
  provider_code?: string
  env?: string
  publishable_key?: string
  /** For the provider's kit only: never shown, logged or stored. */
  client_secret?: string
  intent_id?: string
  consent_id?: string
  customer_id?: string
  currency?: string
  country_code?: string
  redirect_url?: string
}

/** The answer of every paying call. */
export interface CheckoutResult {
  status?: string
  checkout?: CheckoutDescriptor
  intent_id?: string
  invoice_id?: string
  mandate_id?: string
  timing?: string
  payment_url?: string
}

export interface QuotedDiscount {
  coupon_id?: string
  sequence_order?: number
  coupon_name?: string
  promotion_code?: string
  discount_type?: string
  percent_off_bps?: number
  deducted_minor?: Int64
}

export interface CheckoutPreview {
  currency?: string
  currency_decimal_places?: number
  subtotal_minor?: Int64
  discount_minor?: Int64
  tax_minor?: Int64
  amount_due_minor?: Int64
  discount_breakdown?: QuotedDiscount[]
}

export interface SubscriptionChangePreview extends CheckoutPreview {
  timing?: string
  new_charge_minor?: Int64
  unused_credit_minor?: Int64
  forfeited_credit_minor?: Int64
  next_period_end?: string
  /** These two bind a change to this quote. */
  proration_timestamp?: string
  preview_fingerprint?: string
}

export interface PaymentIntent {
  intent_id?: string
  status?: string
  failure_code?: string
  invoice_id?: string
  checkout?: CheckoutDescriptor
}

/** A saved payment method. */
export interface PaymentInstrument {
  payment_instrument_id?: string
  status?: string
  /** The standing permission to charge the method. */
  mandate_id?: string
  mandate_status?: string
  instrument_type?: string
  wallet_type?: string
  display_brand?: string
  display_last4?: string
  display_name?: string
  exp_month?: number
  exp_year?: number
  is_team_default?: boolean
  /** The method takes merchant-initiated charges, such as renewals. */
  supports_mit?: boolean
  provider_code?: string
  provider_id?: string
  provider_type?: string
  provider_name?: string
  provider_active?: boolean
  provider_is_prod?: boolean
}

/** A payment channel. */
export interface PaymentProviderOption {
  provider_code?: string
  provider_id?: string
  provider_type?: string
  provider_name?: string
  is_prod?: boolean
  available?: boolean
  unavailable_reason?: string
  supports_mit?: boolean
  is_default_subscription?: boolean
  is_default_topup?: boolean
  min_amount_cents?: Int64
  max_amount_cents?: Int64
}

export interface PaymentOptions {
  providers: PaymentProviderOption[]
  self_serve_billing_open: boolean
}

export interface PaymentMethodSetupSession {
  mandate_id?: string
  checkout?: CheckoutDescriptor
}

export interface PaymentMethodSetupConfirmation {
  mandate_status?: string
  payment_method?: PaymentInstrument
  open_invoice_retried?: boolean
  retry_intent?: PaymentIntent
}

export interface PaymentMethodSavedPayload {
  paymentMethod?: PaymentInstrument
  openInvoiceRetried: boolean
}

/** A saved method or a channel, with the key by which the server recognises a repeated call. */
export interface PaymentChoice {
  paymentInstrumentId?: string
  providerCode?: string
  idempotencyKey?: string
}
