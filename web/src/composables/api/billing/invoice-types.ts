/** The records behind a printed invoice. Amounts are in the currency's minor unit. */
import type { Int64, Invoice } from './billing-types'

/** The buyer details on a team's future invoices. An empty text is a detail that is not set. */
export interface BillingProfile {
  legal_name: string
  billing_email: string
  tax_type: string
  tax_id: string
  country_code: string
  address_line1: string
  address_line2: string
  city: string
  region: string
  postal_code: string
}

export interface BillingProfileAnswer {
  profile?: Partial<BillingProfile> | null
  team_display_name?: string
}

export interface BuyerInfoUpdate extends BillingProfile {
  save_as_workspace_default: boolean
}

export interface InvoiceLine {
  invoice_line_id?: string
  line_type?: string
  description?: string
  quantity?: Int64
  unit_amount?: Int64
  line_amount?: Int64
  period_start?: string
  period_end?: string
}

export interface InvoiceReceipt {
  receipt_id?: string
  receipt_no?: string
  status?: string
  amount?: Int64
  currency?: string
  received_at?: string
  /** This and the fields below are free text, as the payment provider reported them. */
  instrument_type?: string
  instrument_brand?: string
  instrument_last4?: string
  wallet_type?: string
  method?: string
  provider_type?: string
}

export interface InvoiceCreditNote {
  credit_note_id?: string
  reason?: string
  created_at?: string
  amount?: Int64
}

export interface InvoiceRefund {
  refund_id?: string
  status?: string
  amount?: Int64
  currency?: string
  succeeded_at?: string
}

export interface InvoiceDocument {
  invoice?: Invoice
  lines?: InvoiceLine[]
  receipts?: InvoiceReceipt[]
  credit_notes?: InvoiceCreditNote[]
  refunds?: InvoiceRefund[]
  team_display_name?: string
}
