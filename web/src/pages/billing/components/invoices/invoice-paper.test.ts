/*
 * Builds whole papers from a small paid invoice and compares the finished text: headline, heading,
 * totals, lines and refunds. Each case overrides just the fields it is about. The money format,
 * the fixed English strings and the payment method names that the paper relies on are checked here
 * as well.
 */
import { describe, expect, it } from 'vitest'
import { formatMoney } from '@/composables/api/billing/billing-formatters'
import {
  CANONICAL_EN_PAPER_STRINGS,
  canonicalEnglishPaperT,
  formatMoneyWithCode,
} from '@/composables/api/billing-invoice-helpers'
import type { Invoice } from '@/composables/api/billing/billing-types'
import { i18n, i18nReady } from '@/i18n'
import { buildPaper, type PaperInput } from './invoice-paper'
import { resolveReceiptPaymentMethodDisplay } from './receipt-payment-method'

/**
 * Amounts are in minor units, and some are strings because the server's 64-bit integers may arrive
 * that way. 2000 is $20.00.
 */
const PAID: Invoice = {
  status: 'INVOICE_STATUS_PAID',
  currency: 'usd',
  subtotal_amount: '2000',
  total_amount: '2000',
  paid_amount: '2000',
}
const paper = (invoice: Invoice, rest: Partial<PaperInput> = {}) =>
  buildPaper({ view: 'invoice', invoice: { ...PAID, ...invoice }, ...rest })
/**
 * Reduces each row to its label and amount, leaving out the weight, so that cases can compare
 * plain pairs.
 */
const totals = (...input: Parameters<typeof paper>) =>
  paper(...input).totals.map(({ label, amount }) => [label, amount])
const usd = (minor: number) => formatMoney(minor, 'USD')

// The number of decimals follows the currency: none for JPY, three for KWD, so 6125 is 6.125. CHF
// and KWD already appear as codes, joined by a no-break space, and are not appended again.
it.each([
  [1600, 'sgd', '$16.00 SGD'],
  ['2980', 'JPY', '¥2,980 JPY'],
  [6125, 'KWD', 'KWD\u00a06.125'],
  [1600, 'CHF', 'CHF\u00a016.00'],
  [123_456, 'POINTS', '1,234.56 POINTS'],
])('writes %s %s to the last unit, with the code once', (minor, currency, text) => {
  expect(formatMoneyWithCode(minor, currency)).toBe(text)
})

it('prints the same English words as the screen shows', async () => {
  // The paper has its own fixed strings, so this loop catches a translation that was changed on
  // one side alone.
  await i18nReady
  for (const [key, text] of CANONICAL_EN_PAPER_STRINGS) expect(i18n.global.t(key)).toBe(text)
})

// A refund of 2000 equals the payment and replaces the due amount in the headline, while 1999 is
// named beside it. With nothing paid, a refund of 5 is not mentioned.
it.each<[PaperInput['view'], Invoice, string]>([
  ['invoice', {}, '$0.00 USD due'],
  ['invoice', { refunded_amount: 2000 }, '$20.00 USD refunded'],
  ['invoice', { refunded_amount: 1999 }, '$0.00 USD due · $19.99 USD refunded'],
  ['invoice', { paid_amount: 0, refunded_amount: 5 }, '$0.00 USD due'],
  ['invoice', { status: 'INVOICE_STATUS_VOID', outstanding_amount: 2000 }, 'Invoice voided — $0.00 USD due'],
  [
    'invoice',
    { status: 'INVOICE_STATUS_OPEN', outstanding_amount: 700, due_at: '2025-01-05T12:00:00' },
    '$7.00 USD due Jan 5, 2025',
  ],
  ['receipt', { paid_at: '2025-01-05T12:00:00' }, '$20.00 USD paid on Jan 5, 2025'],
  ['receipt', { refunded_amount: 500 }, '$20.00 USD paid · $5.00 USD refunded'],
])('heads the %s of %j', (view, invoice, headline) => {
  expect(paper(invoice, { view }).headline).toBe(headline)
})

// The heading needs both a tax amount and a seller tax id, while the tax row needs just one of
// them. A blank id counts as none, so the last case goes straight from Subtotal to Total.
it.each([
  [0, 'S1', 'Invoice', 'Tax (0%)'],
  [180, '', 'Invoice', 'Tax'],
  [180, 'S1', 'Tax Invoice', 'Tax'],
  [0, ' ', 'Invoice', 'Total'],
])('with a tax of %i and the tax id "%s" is an %s', (tax_amount, tax_id, heading, secondRow) => {
  const sheet = paper({ tax_amount, seller: { tax_id } })
  expect([sheet.heading, sheet.totals[1]?.label]).toEqual([heading, secondRow])
})

describe('the totals', () => {
  // 1250 basis points are 12.5%, the figure expected in the label.
  const discounts = [{ promotion_code_text: 'SPRING', percent_off_bps: 1250, deducted_minor: 250 }]

  it('itemize discounts only when the items add up', () => {
    expect(totals({ discounts, discount_amount: 250 })[1]).toEqual([
      'Discount (SPRING · 12.5%)',
      `-${usd(250)}`,
    ])
    // The single item of 250 does not explain a discount of 400, so one plain row shows the full
    // 400.
    expect(totals({ discounts, discount_amount: 400 })[1]).toEqual(['Discount', `-${usd(400)}`])
  })

  it('fall back on the lines, without the negative ones', () => {
    const lines = [{ line_amount: '700' }, { line_amount: -300 }]
    // The subtotal is 700, not 400: the negative line adds nothing here, though it is still
    // printed among the lines.
    expect(totals({ subtotal_amount: undefined }, { lines })[0]).toEqual(['Subtotal', usd(700)])
    expect(paper({}, { lines }).lines[1]).toMatchObject({ quantity: 1, amount: usd(-300) })
  })

  it('take refunds off a receipt, never below zero', () => {
    // The receipts add up to 1200 + 800 = 2000. The second credit note has no id and must leave no
    // stray comma in the label.
    const receipt = {
      view: 'receipt' as const,
      postedReceipts: [{ amount: 1200 }, { amount: '800' }],
      creditNotes: [{ credit_note_id: 'ab12cd34ef' }, {}],
    }
    // 2000 less 2500 would be -500, and the net amount stops at zero.
    expect(totals({ refunded_amount: 2500 }, receipt).slice(-3)).toEqual([
      ['Amount paid', '$20.00 USD'],
      ['Less: Refunded (CN-AB12CD34)', `-${usd(2500)}`],
      ['Net amount paid', '$0.00 USD'],
    ])
  })

  it('never add yen to dollars', () => {
    // The first receipt names no currency and so counts in the invoice's dollars.
    const postedReceipts = [{ amount: 1000 }, { amount: 1490, currency: 'JPY' }]
    const sheet = paper({}, { view: 'receipt', postedReceipts })
    expect(sheet.totals.at(-1)?.amount).toBe('$10.00 USD + ¥1,490 JPY')
    // With two currencies the headline falls back on the invoice's paid_amount of 2000.
    expect(sheet.headline).toBe('$20.00 USD paid')
  })
})

it('prints an invoice whose lists and seller come as null', () => {
  const nulls = { lines: null, postedReceipts: null, creditNotes: null, refunds: null }
  const invoice = { seller: null, discounts: null, billing_address: null, buyer_tax_info: null }
  // Null fields must give exactly the same sheet as absent ones, in both views.
  for (const view of ['invoice', 'receipt'] as const) {
    const sheet = paper(invoice as unknown as Invoice, { ...(nulls as unknown as PaperInput), view })
    expect(sheet).toEqual(paper({}, { view }))
  }
})

it('lists only the refunds that went through', () => {
  // A refund without a status counts as completed; the pending one is left out.
  const refunds = [{ amount: 100 }, { amount: 200, status: 'REFUND_STATUS_PENDING' }]
  expect(paper({}, { refunds }).refunds.map(({ amount }) => amount)).toEqual(['$1.00 USD'])
})

// In the last case the digits disappear, because a wallet that pays by itself is named before card
// details are looked at.
it.each([
  [
    { instrument_brand: 'visa', instrument_last4: '4242', wallet_type: 'apple-pay' },
    'Apple Pay (Visa - 4242)',
  ],
  [{ instrument_type: 'payment_instrument_type_google_pay', instrument_last4: '1' }, 'Google Pay (Card - 1)'],
  [{ instrument_brand: 'american express' }, 'Amex'],
  [{ instrument_brand: 'stripe' }, 'Card'],
  [{ instrument_brand: 'link', wallet_type: 'link' }, 'Link'],
  [{ method: 'wechat pay', instrument_last4: '4242' }, 'WeChat Pay'],
])('names the payment method %j', (receipt, name) => {
  expect(resolveReceiptPaymentMethodDisplay(receipt, canonicalEnglishPaperT)).toBe(name)
})
