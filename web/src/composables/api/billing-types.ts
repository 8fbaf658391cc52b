/** The control plane's billing records. This file imports nothing, so that all billing rules can share it. */

/** A 64-bit integer, which arrives as a number or as decimal text. */
export type Int64 = number | string

export interface PriceRow {
  currency_code?: string
  list_price_cents?: string
  billing_interval_iso8601?: string
}

export interface SubscriptionItem {
  status?: string
  plan_id?: string
  plan?: {
    plan_id?: string
    code?: string
    name?: string
    description?: string
    current_version?: { prices?: PriceRow[] }
  }
  /** The row that the item is billed on. A granted item has none. */
  price?: PriceRow
}

export interface SubscriptionDiscount {
  coupon_name?: string
  promotion_code?: string
  discount_type?: string
  percent_off_bps?: number
  amount_off_minor?: Int64
  currency_code?: string
  duration?: string
  remaining_cycles?: number
  applies_to_next_renewal?: boolean
}

export interface Subscription {
  subscription_id: string
  status?: string
  driver?: string
  origin?: string
  /** The team's plan is this subscription's. */
  effective_base?: boolean
  items?: SubscriptionItem[]
  current_period_end?: string
  cancel_at_period_end?: boolean
  renewal_mode?: string
  past_due_since?: string
  active_upgrade_invoice_id?: string
  active_renewal_invoice_id?: string
  default_mandate_id?: string
  pending_change?: { target_plan_name?: string; target_billing_interval?: string; effective_at?: string }
  active_discounts?: SubscriptionDiscount[]
  next_renewal_currency?: string
  next_renewal_subtotal_minor?: Int64
  next_renewal_amount_due_minor?: Int64
}

/** In millionths of a Credit, as decimal text. */
export interface IncludedBudget {
  has_budget?: boolean
  limit_micros?: string
  used_micros?: string
}

export interface LlmBillingUsage {
  period_start?: string
  period_end?: string
  included?: IncludedBudget
  overage?: { total_micros?: Int64 }
  models?: {
    model?: string
    input_tokens?: Int64
    output_tokens?: Int64
    included_micros?: Int64
    wallet_micros?: Int64
  }[]
}

export type StorefrontSurface = 'STOREFRONT_SURFACE_DEFAULT' | 'STOREFRONT_SURFACE_NEW_TEAM'

export interface StorefrontCard {
  listing_id?: string
  code?: string
  name?: string
  tagline?: string
  features?: { text?: string; emphasis?: boolean }[]
  highlighted?: boolean
  target_plan_id?: string
  period_iso8601?: string
  /** Absent for a price that is agreed with sales. */
  price_cents?: Int64
  currency_code?: string
  price_suffix?: string
  price_note?: string
  state?: string
  cta_kind?: string
  cta_label?: string
  cta_url?: string
  is_default_plan?: boolean
  scheduled_at?: string
  change_timing?: string
  change_effective_at?: string
  eligibility?: { eligible?: boolean; reason?: string }
}

export interface Storefront {
  cards?: StorefrontCard[]
  current_listing_id?: string
}
