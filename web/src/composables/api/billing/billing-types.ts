/** The control plane's billing records. This file imports only types, so that all billing rules can share it. */
import type { PostalAddress } from '@/utils/postal-address'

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
  /** The price by which the item is billed. A granted item has none. */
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
  /** This subscription decides the team's plan. */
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

export interface Wallet {
  currency?: string
  display_balance_minor_units?: Int64
  debt_outstanding_minor_units?: Int64
  reserved_minor_units?: Int64
  promotional_balance_minor_units?: Int64
  promotional_next_expiry_at?: string
  promotional_next_expiry_minor_units?: Int64
}

export interface WalletTransaction {
  wallet_txn_id?: string
  type?: string
  direction?: string
  funding_type?: string
  reference_type?: string
  reference_id?: string
  /** Without a sign: `direction` gives it. */
  amount?: Int64
  invoice_no?: string
  reason?: string
  occurred_at?: string
  llm_details?: { model?: string; input_tokens?: Int64; output_tokens?: Int64 }
}

export interface WalletTransactionsPage {
  transactions?: WalletTransaction[]
  total?: Int64
  has_more?: boolean
  has_prev?: boolean
  next_cursor?: string
  prev_cursor?: string
}

export interface PromoCreditBlock {
  block_id?: string
  origin?: string
  status?: string
  amount_minor_units?: Int64
  remaining_minor_units?: Int64
  currency?: string
  granted_at?: string
  expires_at?: string
  reason?: string
}

export interface PromoCreditsPage {
  credits?: PromoCreditBlock[]
  total?: Int64
}

export interface InvoiceDiscount {
  invoice_discount_id?: string
  deducted_minor?: Int64
  amount_off_minor?: Int64
  promotion_code_text?: string
  coupon_name?: string
  percent_off_bps?: number
}

export interface InvoiceSeller {
  brand_name?: string
  legal_name?: string
  address_line1?: string
  address_line2?: string
  city?: string
  region?: string
  postal_code?: string
  country_code?: string
  registration_no?: string
  registration_label?: string
  tax_id?: string
  tax_id_label?: string
  support_email?: string
  website?: string
  invoice_footer_note?: string
}

export interface InvoiceAddress extends PostalAddress {
  name?: string
  email?: string
}

/** Amounts are in the minor unit of `currency`. */
export interface Invoice {
  invoice_id?: string
  invoice_no?: string
  status?: string
  source?: string
  hosted_invoice_url?: string
  correlation_type?: string
  summary_description?: string
  currency?: string
  subtotal_amount?: Int64
  discount_amount?: Int64
  credit_applied_amount?: Int64
  tax_amount?: Int64
  total_amount?: Int64
  amount_due?: Int64
  paid_amount?: Int64
  refunded_amount?: Int64
  outstanding_amount?: Int64
  created_at?: string
  issued_at?: string
  due_at?: string
  paid_at?: string
  period_start?: string
  period_end?: string
  discounts?: InvoiceDiscount[]
  seller?: InvoiceSeller
  billing_address?: InvoiceAddress
  buyer_tax_info?: { legal_name?: string; tax_type?: string; tax_id?: string; country_code?: string }
}

export interface InvoicesPage {
  invoices?: Invoice[]
  total?: Int64
}

/** Whether model usage beyond the plan's budget is charged to the wallet, and up to how much. */
export interface BillingSettings {
  revision: string
  overage_enabled?: boolean
  overage_cap_credit_micros?: string
}

export interface BillingSettingsInput {
  expected_revision: string
  overage_enabled: boolean
  overage_cap_credit_micros: string
}

/** A limit that the plan does not set is absent. */
export interface PlanQuota {
  cpuMillicores?: number
  memoryBytes?: number
  storageBytes?: number
}

/** In cores or GiB. */
export interface SandboxMetric {
  key: 'cpu' | 'disk' | 'memory'
  used?: number
  quota?: number
}
