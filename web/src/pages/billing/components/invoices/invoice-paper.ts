/** Everything that is printed on an invoice or its receipt, as finished English text. */
import { formatMoney } from '@/composables/api/billing/billing-formatters'
import {
  canonicalEnglishPaperT,
  formatCreditNoteCode,
  formatDocumentDate,
  formatMoneyWithCode,
  formatTaxId,
  isStatutoryTaxInvoice,
  minorAmount,
  outstandingInvoiceMinor,
  resolveInvoiceHeadlineStatement,
  resolveInvoiceItemizedDiscounts,
  resolveInvoiceLineDescription,
  resolveInvoiceStatusMeta,
  shortInvoiceNumber,
} from '@/composables/api/billing-invoice-helpers'
import type { Int64, Invoice } from '@/composables/api/billing/billing-types'
import type {
  InvoiceCreditNote,
  InvoiceLine,
  InvoiceReceipt,
  InvoiceRefund,
} from '@/composables/api/billing/invoice-types'
import { formatPostalAddressLines } from '@/utils/postal-address'
import { firstText, trimmedText } from '@/utils/records'
import { resolveReceiptPaymentMethodDisplay } from './receipt-payment-method'

/**
 * The || also replaces a variable that is set but empty, which ?? would let through.
 */
const DEFAULT_SELLER_LEGAL_NAME: string = import.meta.env.VITE_SELLER_LEGAL_NAME || 'Tavro'

/**
 * Amounts inside are in minor units. The lists may be absent, or null in a server's answer, and
 * buildPaper evens that out before the other functions read them.
 */
export interface PaperInput {
  invoice: Invoice
  view: 'invoice' | 'receipt'
  lines?: InvoiceLine[]
  /** The receipts, starting with the primary one. */
  postedReceipts?: InvoiceReceipt[]
  /**
   * Their codes are named in the refund row of the totals, and each note also gets a row of its
   * own among the refunds.
   */
  creditNotes?: InvoiceCreditNote[]
  refunds?: InvoiceRefund[]
  /**
   * Used when neither the billing address nor the tax details give a name.
   */
  fallbackBuyerName?: string
}
/**
 * The weight marks rows that stand out: 'sum' for totals, 'final' for the amount due or paid.
 * Without it a row is ordinary.
 */
type TotalRow = { label: string; amount: string; weight?: 'sum' | 'final' }

/**
 * Adds through minorAmount, so string amounts work too and a negative one adds nothing: '700' and
 * -300 give 700.
 */
const sum = (amounts: (Int64 | undefined)[]) =>
  amounts.reduce<number>((total, amount) => total + minorAmount(amount), 0)
/**
 * Drops undefined and empty texts, which lets the address blocks below write optional lines as
 * "value && text".
 */
const present = (texts: (string | undefined)[]) => texts.filter((text): text is string => !!text)
/**
 * Formats the first time that is filled in. A dash stands where there is none or it gives no text.
 */
const firstDate = (...times: (string | undefined)[]) => formatDocumentDate(times.find(Boolean)) || '—'
/**
 * Capitals make 'usd' and 'USD' one key, which the map in paidByReceipts depends on.
 */
const codeOf = (currency: string | undefined, fallback: string) =>
  trimmedText(currency).toUpperCase() || fallback
const currencyOf = (invoice: Invoice) => codeOf(invoice.currency, 'USD')
const receiptNumber = (receipt: InvoiceReceipt | undefined) => trimmedText(receipt?.receipt_no) || '—'

/**
 * Amounts of different currencies are never added. Where a receipt is in another currency than the invoice, the
 * server's `paid_amount` is the figure to calculate with.
 */
function paidByReceipts({ invoice, postedReceipts = [] }: PaperInput) {
  // Collects one total per currency. Receipts that name no currency are counted in the invoice's.
  const currency = currencyOf(invoice)
  const totals = new Map<string, number>()
  for (const receipt of postedReceipts) {
    const code = codeOf(receipt.currency, currency)
    const amount = minorAmount(receipt.amount)
    // Skipping zero amounts keeps the map empty when nothing was really received, so that the
    // fallback below applies.
    if (amount > 0) totals.set(code, (totals.get(code) ?? 0) + amount)
  }
  // Ensures that the text has at least one amount, even without receipts.
  if (totals.size === 0) totals.set(currency, minorAmount(invoice.paid_amount))
  // The receipts' total is used when they share the invoice's currency: 1200 and 800 give 2000.
  // With 1000 USD and 1490 JPY, minor is paid_amount, while the text names both amounts.
  return {
    minor: (totals.size === 1 && totals.get(currency)) || minorAmount(invoice.paid_amount),
    text: [...totals].map(([code, amount]) => formatMoneyWithCode(amount, code)).join(' + '),
  }
}

/** Lists the discounts singly only if they add up to the invoice's discount. Otherwise the totals would look wrong. */
function discountsOf(invoice: Invoice) {
  const items = resolveInvoiceItemizedDiscounts(invoice)
  const itemsTotal = sum(items.map(({ amountMinor }) => amountMinor))
  // Without a discount_amount the items' own total is taken, so they match and are listed.
  const amountMinor = minorAmount(invoice.discount_amount ?? itemsTotal)
  // Items of 250 against a discount of 250 stay itemized. Against 400 they give way to one row of
  // 400, and against 0 no row is left.
  if (itemsTotal === amountMinor) return items
  return amountMinor > 0 ? [{ label: 'Discount', amountMinor }] : []
}

/**
 * Builds the rows in printed order. Both views share everything down to the prorated credit, then
 * part: an invoice ends with what is due, a receipt with what was paid.
 */
function totalRows(input: PaperInput): TotalRow[] {
  const { invoice, lines = [], creditNotes = [] } = input
  const currency = currencyOf(invoice)
  // Ordinary rows go without the currency code; the total, due and net rows carry it.
  const plain = (minor: number) => formatMoney(minor, currency)
  const withCode = (minor: number) => formatMoneyWithCode(minor, currency)
  const rows: TotalRow[] = []
  const add = (label: string, amount: string, weight?: TotalRow['weight']) =>
    rows.push({ label, amount, weight })

  const tax = minorAmount(invoice.tax_amount)
  const credit = minorAmount(invoice.credit_applied_amount)
  const refunded = minorAmount(invoice.refunded_amount)
  const noteCodes = present(creditNotes.map((note) => formatCreditNoteCode(note.credit_note_id))).join(', ')
  // Stays empty without codes, so the label gets no empty brackets.
  const notes = noteCodes && ` (${noteCodes})`

  // The lines are added up only when the invoice has no subtotal. A subtotal of 0 is kept.
  add('Subtotal', plain(minorAmount(invoice.subtotal_amount ?? sum(lines.map((line) => line.line_amount)))))
  for (const { label, amountMinor } of discountsOf(invoice)) add(label, `-${plain(amountMinor)}`)
  // A seller with a tax id gets a tax row even at zero, labelled 'Tax (0%)'. Without an id, zero
  // tax prints nothing.
  if (tax > 0 || trimmedText(invoice.seller?.tax_id)) add(tax > 0 ? 'Tax' : 'Tax (0%)', plain(tax))
  add('Total', withCode(minorAmount(invoice.total_amount)), 'sum')
  if (credit > 0) add('Prorated credit', `-${plain(credit)}`)

  if (input.view === 'invoice') {
    // This view uses the invoice's own paid_amount, not the receipts.
    const paid = minorAmount(invoice.paid_amount)
    if (paid > 0) add('Amount paid', `-${plain(paid)}`)
    if (refunded > 0) add(`Amount refunded${notes}`, plain(refunded))
    // The amount due comes from the shared helper and is not worked out from the rows above, so it
    // agrees with the headline, which uses the same helper.
    add('Amount due', withCode(outstandingInvoiceMinor(invoice)), 'final')
    return rows
  }
  const paid = paidByReceipts(input)
  add('Amount paid', paid.text, 'final')
  if (refunded > 0) {
    add(`Less: Refunded${notes}`, `-${plain(refunded)}`)
    // The lower limit matters when more was refunded than paid: 2000 less 2500 prints as zero.
    add('Net amount paid', withCode(Math.max(paid.minor - refunded, 0)), 'sum')
  }
  return rows
}

/**
 * The default covers an undefined seller, not null, so the invoice must have been through
 * withoutNulls. The legal name falls back on the brand before the configured default.
 */
function sellerOf({ seller = {} }: Invoice) {
  return {
    brand: firstText(seller.brand_name, 'Tavro'),
    name: firstText(seller.legal_name, seller.brand_name, DEFAULT_SELLER_LEGAL_NAME),
    lines: present([
      ...formatPostalAddressLines({ ...seller, line1: seller.address_line1, line2: seller.address_line2 }),
      seller.registration_no &&
        `${seller.registration_label || 'Registration No.'}: ${seller.registration_no}`,
      seller.tax_id && `${seller.tax_id_label || 'Tax ID'}: ${seller.tax_id}`,
      seller.support_email,
      seller.website,
    ]),
    footer: present([
      seller.invoice_footer_note,
      seller.support_email && `Questions? Contact ${seller.support_email}`,
    ]),
  }
}

function buyerOf({ invoice, fallbackBuyerName }: PaperInput) {
  // Either object may be absent. The name is looked for in the address, the tax details and the
  // fallback, in that order, and ends as a dash.
  const { billing_address: address, buyer_tax_info: tax } = invoice
  return {
    name: firstText(address?.name, tax?.legal_name, fallbackBuyerName, '—'),
    lines: present([...formatPostalAddressLines(address), formatTaxId(tax, 'Tax ID'), address?.email]),
  }
}

function factsOf({ invoice, view, postedReceipts = [] }: PaperInput) {
  const number = { label: 'Invoice number', value: shortInvoiceNumber(invoice) }
  // The first receipt is the primary one, and it supplies the number and date for the whole sheet.
  const [receipt] = postedReceipts
  if (view === 'receipt') {
    return [
      number,
      { label: 'Receipt number', value: receiptNumber(receipt) },
      { label: 'Date paid', value: firstDate(receipt?.received_at, invoice.paid_at) },
    ]
  }
  // An invoice without a due date shows its date of issue there, or failing that its creation
  // date.
  return [
    number,
    { label: 'Date of issue', value: firstDate(invoice.issued_at, invoice.created_at) },
    { label: 'Date due', value: firstDate(invoice.due_at, invoice.issued_at, invoice.created_at) },
  ]
}

/**
 * A period is printed only when both ends are known. A line without a quantity counts as one, and
 * a negative amount keeps its sign.
 */
const lineRows = ({ invoice, lines = [] }: PaperInput) =>
  lines.map((line) => ({
    description: resolveInvoiceLineDescription(line, invoice, canonicalEnglishPaperT),
    period:
      line.period_start && line.period_end
        ? `${formatDocumentDate(line.period_start)} – ${formatDocumentDate(line.period_end)}`
        : '',
    quantity: line.quantity ?? 1,
    unitPrice: formatMoney(line.unit_amount ?? line.line_amount ?? 0, currencyOf(invoice)),
    amount: formatMoney(line.line_amount ?? 0, currencyOf(invoice)),
  }))

/**
 * Each payment is shown in its own receipt's currency, and takes the invoice's payment date if it
 * has none.
 */
const paymentRows = ({ invoice, postedReceipts = [] }: PaperInput) =>
  postedReceipts.map((receipt) => ({
    method: resolveReceiptPaymentMethodDisplay(receipt, canonicalEnglishPaperT),
    date: firstDate(receipt.received_at, invoice.paid_at),
    amount: formatMoney(receipt.amount ?? 0, codeOf(receipt.currency, currencyOf(invoice))),
    number: receiptNumber(receipt),
  }))

/**
 * Credit notes come first, then the refunds that succeeded or carry no status. The trim removes
 * the space left behind when a note has no id.
 */
const refundRows = ({ invoice, creditNotes = [], refunds = [] }: PaperInput) => [
  ...creditNotes.map((note) => ({
    label: `Credit note ${formatCreditNoteCode(note.credit_note_id)}`.trimEnd(),
    reason: note.reason,
    date: formatDocumentDate(note.created_at),
    amount: formatMoneyWithCode(note.amount, currencyOf(invoice)),
  })),
  ...refunds
    .filter(({ status }) => !status || status === 'REFUND_STATUS_SUCCEEDED')
    .map((refund) => ({
      label: 'Refund issued',
      reason: '',
      date: formatDocumentDate(refund.succeeded_at),
      amount: formatMoneyWithCode(refund.amount, codeOf(refund.currency, currencyOf(invoice))),
    })),
]

/** The defaults above stand in for what is missing, not for what the server sends as null. */
const withoutNulls = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null)) as Fields

/**
 * Turns the server's answer into one sheet of finished text. The parts are independent of each
 * other, but all must read the cleaned input, not the raw answer.
 */
export function buildPaper(answer: PaperInput) {
  // The cleaning goes one level deep, so the invoice needs its own pass. Without it a null list or
  // seller would slip past the defaults and throw.
  const input = { ...withoutNulls(answer), invoice: withoutNulls(answer.invoice) }
  const { invoice } = input
  const isReceipt = input.view === 'receipt'
  const receipt = input.postedReceipts?.[0]
  const currency = currencyOf(invoice)
  const { state } = resolveInvoiceStatusMeta(invoice, canonicalEnglishPaperT)
  // Used for the invoice view alone; a receipt is headed 'Receipt' whatever the tax.
  const invoiceHeading = isStatutoryTaxInvoice(invoice) ? 'Tax Invoice' : 'Invoice'
  return {
    state,
    currency,
    heading: isReceipt ? 'Receipt' : invoiceHeading,
    facts: factsOf(input),
    seller: sellerOf(invoice),
    buyer: buyerOf(input),
    headline: resolveInvoiceHeadlineStatement({
      invoice,
      isReceipt,
      state,
      currency,
      amountDue: outstandingInvoiceMinor(invoice),
      refunded: minorAmount(invoice.refunded_amount),
      paidTotal: paidByReceipts(input).minor,
      receivedAt: receipt?.received_at,
    }),
    lines: lineRows(input),
    totals: totalRows(input),
    payments: isReceipt ? paymentRows(input) : [],
    refunds: refundRows(input),
    reference: [...(isReceipt ? [receiptNumber(receipt)] : []), shortInvoiceNumber(invoice), currency].join(
      ' · ',
    ),
  }
}
