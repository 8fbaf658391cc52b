/**
 * The texts of invoices, receipts and buyer details. A function that takes `t` serves screens and paper alike; the
 * others are for paper, which is always English.
 */
import type { BadgeVariant } from '@tavro/ui'
import { firstText, trimmedText } from '@/utils/records'
import type { Translate } from '@/utils/translate'
import {
  centsOf,
  currencyMinorUnitDigits,
  formatMoney,
  minorToMajorAmount,
} from './billing/billing-formatters'
import type { Int64, Invoice } from './billing/billing-types'
import type { BillingProfile, InvoiceLine } from './billing/invoice-types'

type MaybeInvoice = Invoice | null | undefined

/**
 * The paper's fixed texts under the same keys that the screens translate, so the functions taking
 * `t` work for both. A new status or correlation key needs an entry here too, or the paper prints
 * the key itself.
 */
export const CANONICAL_EN_PAPER_STRINGS = new Map([
  ['billing.invoiceStatus.draft', 'Draft'],
  ['billing.invoiceStatus.open', 'Open'],
  ['billing.invoiceStatus.paid', 'Paid'],
  ['billing.invoiceStatus.refunded', 'Refunded'],
  ['billing.invoiceStatus.partiallyRefunded', 'Partially refunded'],
  ['billing.invoiceStatus.void', 'Void'],
  ['billing.invoiceStatus.uncollectible', 'Uncollectible'],
  ['billing.invoiceStatus.unknown', 'Unknown'],
  ['billing.invoices.correlation.subscription', 'Plan subscription'],
  ['billing.invoices.correlation.renewal', 'Auto-renewal'],
  ['billing.invoices.correlation.upgrade', 'Plan upgrade'],
  ['billing.invoices.correlation.topUp', 'Wallet balance top-up'],
  ['billing.invoices.correlation.default', 'Platform charge'],
  ['billing.pay.methodWechatPay', 'WeChat Pay'],
  ['billing.paymentMethods.cardFallback', 'Card'],
])
export const canonicalEnglishPaperT: Translate = (key) => CANONICAL_EN_PAPER_STRINGS.get(key) ?? key

export const COMMON_BILLING_TAX_TYPES = ['VAT', 'GST', 'EIN', 'UEN', 'BRN', 'USCC', 'OTHER']
export const COMMON_BILLING_COUNTRY_CODES = 'SG US HK CN JP TW KR GB DE FR NL CA AU IN AE'.split(' ')
/**
 * Kept in lower case, because `describe` lowers the server's text before comparing.
 */
const CANONICAL_WALLET_TOPUP_DESCRIPTION = 'wallet balance top-up'

/** An amount of a record as a number: 0 when it is missing or negative. */
export const minorAmount = (amount: Int64 | null | undefined) => Math.max(centsOf(amount), 0)

/**
 * The property names are the states that callers compare with; `key` is the last part of the
 * translation key, which differs for `partially_refunded`.
 */
const STATES = {
  paid: { key: 'paid', variant: 'success' },
  partially_refunded: { key: 'partiallyRefunded', variant: 'warning' },
  refunded: { key: 'refunded', variant: 'secondary' },
  open: { key: 'open', variant: 'warning' },
  draft: { key: 'draft', variant: 'secondary' },
  void: { key: 'void', variant: 'secondary' },
  uncollectible: { key: 'uncollectible', variant: 'destructive' },
  unknown: { key: 'unknown', variant: 'default' },
} as const
type InvoiceState = keyof typeof STATES
export type InvoiceStatusMeta = { variant: BadgeVariant; label: string; state: InvoiceState }

/**
 * The two refunded states are missing here since no status stands for them: `invoiceState` derives
 * them from the amounts. A status that is not listed, or none, becomes "unknown".
 */
const STATE_OF_STATUS = new Map<string | undefined, InvoiceState>([
  ['INVOICE_STATUS_PAID', 'paid'],
  ['INVOICE_STATUS_OPEN', 'open'],
  ['INVOICE_STATUS_DRAFT', 'draft'],
  ['INVOICE_STATUS_VOID', 'void'],
  ['INVOICE_STATUS_UNCOLLECTIBLE', 'uncollectible'],
])

/**
 * Refunds change the state of a paid invoice only. With 1600 paid, 400 refunded gives
 * `partially_refunded`, and 1600 or more gives `refunded`. When nothing was paid the state stays
 * "paid", so a zero total does not count as fully refunded.
 */
function invoiceState(invoice: MaybeInvoice): InvoiceState {
  const state = STATE_OF_STATUS.get(invoice?.status) ?? 'unknown'
  const paid = minorAmount(invoice?.paid_amount)
  const refunded = minorAmount(invoice?.refunded_amount)
  if (state !== 'paid' || paid === 0 || refunded === 0) return state
  return refunded >= paid ? 'refunded' : 'partially_refunded'
}

export function resolveInvoiceStatusMeta(invoice: MaybeInvoice, t: Translate): InvoiceStatusMeta {
  const state = invoiceState(invoice)
  const { key, variant } = STATES[state]
  return { variant, label: t(`billing.invoiceStatus.${key}`), state }
}

/**
 * Several origins share the subscription title. One that is not listed gets the title under
 * "default".
 */
const TITLE_OF_CORRELATION = new Map([
  ['wallet_topup', 'topUp'],
  ['subscription_renewal', 'renewal'],
  ['subscription_upgrade', 'upgrade'],
  ['subscription_initial', 'subscription'],
  ['subscription_order', 'subscription'],
  ['stripe_subscription', 'subscription'],
  ['stripe_invoice', 'subscription'],
])

/** The server describes a top-up in English only; that one description is translated here. */
function describe(description: string | undefined, t: Translate) {
  const text = trimmedText(description)
  const isTopUp = text.toLowerCase() === CANONICAL_WALLET_TOPUP_DESCRIPTION
  return isTopUp ? t('billing.invoices.correlation.topUp') : text
}

/**
 * The server's own description comes first; the title by correlation type steps in when that is
 * empty.
 */
export function resolveInvoiceSummaryTitle(invoice: MaybeInvoice, t: Translate): string {
  const title = TITLE_OF_CORRELATION.get(trimmedText(invoice?.correlation_type).toLowerCase()) ?? 'default'
  return describe(invoice?.summary_description, t) || t(`billing.invoices.correlation.${title}`)
}

/**
 * The line type decides before any text, so a top-up line is translated whatever its description
 * says. Otherwise the line's description is used, and after it the title of the whole invoice.
 */
export function resolveInvoiceLineDescription(line: InvoiceLine, invoice: MaybeInvoice, t: Translate) {
  const isTopUp = trimmedText(line.line_type).toUpperCase() === 'WALLET_TOPUP'
  if (isTopUp) return t('billing.invoices.correlation.topUp')
  return describe(line.description, t) || resolveInvoiceSummaryTitle(invoice, t)
}

/** Whether any buyer details are set. A tax type alone says nothing about the buyer. */
export const hasConfiguredBillingProfile = (profile: Partial<BillingProfile> | null | undefined) =>
  !!firstText(
    profile?.legal_name,
    profile?.billing_email,
    profile?.tax_id,
    profile?.address_line1,
    profile?.address_line2,
    profile?.city,
    profile?.region,
    profile?.postal_code,
    profile?.country_code,
  )

/** "VAT: DE123"; empty without a tax id. */
export function formatTaxId(tax: { tax_type?: string; tax_id?: string } | null | undefined, label: string) {
  const id = trimmedText(tax?.tax_id)
  const type = trimmedText(tax?.tax_type)
  // The type "OTHER" would tell a reader nothing, so the caller's label takes its place, as it
  // does for a missing type.
  return id && `${type && type !== 'OTHER' ? type : label}: ${id}`
}

/** "$16.00 SGD": many currencies share a symbol, and a document must leave no doubt. */
export function formatMoneyWithCode(minor: Int64 | undefined, currency: string | undefined): string {
  const code = trimmedText(currency).toUpperCase()
  if (!code) return formatMoney(minor)
  const digits = currencyMinorUnitDigits(code)
  const exact = { minimumFractionDigits: digits, maximumFractionDigits: digits }
  const major = minorToMajorAmount(minor, code)
  // `Intl` throws a RangeError for a currency code that is not three letters. Such a code is
  // written behind a plain number instead.
  const text = /^[A-Z]{3}$/.test(code)
    ? major.toLocaleString('en-US', {
        ...exact,
        style: 'currency',
        currency: code,
        currencyDisplay: 'narrowSymbol',
      })
    : major.toLocaleString('en-US', exact)
  // Where `Intl` has no symbol it writes the code itself, as in "CHF 16.00", and the code must not
  // appear twice.
  return text.includes(code) ? text : `${text} ${code}`
}

/**
 * Text that is no date comes back unchanged rather than as "Invalid Date". The day is that of the
 * local time zone, so a time near midnight can fall on the neighbouring day.
 */
export function formatDocumentDate(timestamp: string | null | undefined): string {
  if (!timestamp) return ''
  const date = new Date(timestamp)
  if (Number.isNaN(date.getTime())) return timestamp
  return date.toLocaleDateString('en-US', { month: 'short', day: 'numeric', year: 'numeric' })
}

/**
 * The sentence at the head of the document. A receipt speaks of what was paid and ignores `state`;
 * an invoice speaks of what is still due and goes by `state`. Amounts are in minor units.
 */
export function resolveInvoiceHeadlineStatement(input: {
  invoice: Invoice
  isReceipt: boolean
  state: InvoiceState
  currency: string
  amountDue: number
  refunded: number
  paidTotal: number
  receivedAt?: string
}): string {
  const { invoice, state, amountDue, refunded, paidTotal } = input
  const money = (minor: number) => formatMoneyWithCode(minor, input.currency)
  const refund = `${money(refunded)} refunded`
  if (input.isReceipt) {
    // Comes before the partial case, which would also match a full refund. The check for a payment
    // keeps 0 refunded of 0 paid from reading as a refund.
    if (paidTotal > 0 && refunded >= paidTotal) return refund
    if (refunded > 0) return `${money(paidTotal)} paid · ${refund}`
    const paidOn = formatDocumentDate(input.receivedAt || invoice.paid_at)
    return paidOn ? `${money(paidTotal)} paid on ${paidOn}` : `${money(paidTotal)} paid`
  }
  if (state === 'refunded') return refund
  if (state === 'partially_refunded') return `${money(amountDue)} due · ${refund}`
  if (state === 'paid') return `${money(0)} due`
  if (state === 'void') return `Invoice voided — ${money(0)} due`
  // Open, draft, uncollectible and unknown invoices end here. Without a due date the trim removes
  // the space left behind "due".
  return `${money(amountDue)} due ${formatDocumentDate(invoice.due_at)}`.trimEnd()
}

/**
 * The amount really deducted goes before the nominal one, even when it is 0; the nominal one
 * counts when the first is missing.
 */
export const resolveInvoiceItemizedDiscounts = (invoice: MaybeInvoice) =>
  (invoice?.discounts ?? []).map((discount) => {
    const bps = discount.percent_off_bps
    // Basis points are hundredths of a percent: 1250 gives "12.5%". Zero or a missing value leaves
    // the percentage out.
    const percent = typeof bps === 'number' && bps > 0 ? `${Math.round(bps) / 100}%` : ''
    const name = firstText(discount.promotion_code_text, discount.coupon_name)
    const descriptor = [name, percent].filter(Boolean).join(' · ')
    return {
      id: discount.invoice_discount_id,
      label: descriptor ? `Discount (${descriptor})` : 'Discount',
      amountMinor: minorAmount(discount.deducted_minor ?? discount.amount_off_minor),
    }
  })

/**
 * A country or a tax type alone does not count as the buyer's own details.
 */
function hasOwnBuyerDetails(invoice: MaybeInvoice): boolean {
  const { billing_address: address, buyer_tax_info: tax } = invoice ?? {}
  return !!firstText(address?.name, address?.email, address?.line1, tax?.legal_name, tax?.tax_id)
}

export function extractEditableInvoiceProfile(
  invoice: MaybeInvoice,
  fallback: Partial<BillingProfile> | null | undefined,
): Partial<BillingProfile> {
  // All or nothing: an invoice with details of its own is not filled up from the fallback, which
  // could mix two buyers.
  if (!hasOwnBuyerDetails(invoice)) return fallback ?? {}
  const { billing_address: address, buyer_tax_info: tax } = invoice ?? {}
  // Name and country fall back to the tax details when they are empty as well as when they are
  // missing. The other fields turn a missing value into empty text for the form.
  return {
    legal_name: address?.name || tax?.legal_name || '',
    billing_email: address?.email ?? '',
    tax_type: tax?.tax_type ?? '',
    tax_id: tax?.tax_id ?? '',
    country_code: address?.country_code || tax?.country_code || '',
    address_line1: address?.line1 ?? '',
    address_line2: address?.line2 ?? '',
    city: address?.city ?? '',
    region: address?.region ?? '',
    postal_code: address?.postal_code ?? '',
  }
}

export const shortInvoiceNumber = (invoice: MaybeInvoice) => trimmedText(invoice?.invoice_no) || '—'

/**
 * The query carries only what differs from the default: the tab for a receipt, the team when one
 * is given. Spreading `false` or an empty string adds no property.
 */
export function buildInvoiceDocumentRoute(
  invoiceNo: string,
  options: { tab?: 'invoice' | 'receipt'; teamId?: string } = {},
) {
  const teamId = trimmedText(options.teamId)
  return {
    name: 'billing-invoice-document',
    params: { invoiceNo },
    query: { ...(options.tab === 'receipt' && { tab: 'receipt' }), ...(teamId && { team_id: teamId }) },
  }
}

/**
 * Paid and void invoices owe nothing, whatever amount the record still carries. A missing invoice
 * gives 0 too.
 */
export const outstandingInvoiceMinor = (invoice: MaybeInvoice) =>
  invoice?.status === 'INVOICE_STATUS_PAID' || invoice?.status === 'INVOICE_STATUS_VOID'
    ? 0
    : minorAmount(invoice?.outstanding_amount)

/** Only a registered seller who charged tax may call the document a tax invoice. */
export const isStatutoryTaxInvoice = (invoice: MaybeInvoice) =>
  !!trimmedText(invoice?.seller?.tax_id) && minorAmount(invoice?.tax_amount) > 0

/**
 * "a1b2c3d4-e5f6" becomes "CN-A1B2C3D4". Ids that agree in their first eight characters share a
 * code, so it is for reading and not for looking up. Without an id the result is empty, with no
 * bare prefix.
 */
export function formatCreditNoteCode(id: string | undefined): string {
  const start = trimmedText(id).slice(0, 8).toUpperCase()
  return start && `CN-${start}`
}

/**
 * 2,500,000 gives "2.5M" and 12,345 gives "12.3K", while counts below 10,000 are written in full.
 * Separators follow the system's language, unlike in the functions for paper, which fix "en-US".
 */
export function formatTokensCompact(tokens: Int64 | undefined): string {
  const count = Number(tokens ?? 0)
  const short = (value: number) => value.toLocaleString(undefined, { maximumFractionDigits: 1 })
  if (count >= 1_000_000) return `${short(count / 1_000_000)}M`
  return count >= 10_000 ? `${short(count / 1000)}K` : count.toLocaleString()
}
