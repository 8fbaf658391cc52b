/** The billing details of a team, and its invoices as documents. */
import type {
  BillingProfile,
  BillingProfileAnswer,
  BuyerInfoUpdate,
  InvoiceDocument,
} from '../../../../web/src/composables/api/billing/invoice-types'
import type { Call } from '../../core/call'
import { Failure } from '../../core/failure'
import { controlPlane, get, patch, put } from '../../core/route'
import { managedBooks } from '../../world/billing'
import { type Books, buyerOf } from '../../world/billing/books'

/**
 * Compared with the string's `length`: 255 passes and 256 is refused.
 */
const LONGEST_DETAIL = 255

/**
 * Builds a new profile from the known fields, so other keys in the body are dropped and a field
 * left out becomes an empty string. The caller thus replaces the whole profile and does not merge
 * into it. One bad field throws before anything is returned, so callers can store the result
 * without undoing anything.
 */
function checkedProfile(call: Call): BillingProfile {
  const body = call.body<Partial<BillingProfile>>()
  function detail(name: keyof BillingProfile, form?: RegExp): string {
    const text = body[name] ?? ''
    const isWellFormed = typeof text === 'string' && text.length <= LONGEST_DETAIL
    // The form is tested only on text that is not empty, so every field may be cleared. A country
    // code of `DE` passes, while `de` and `DEU` fail.
    if (!isWellFormed || (text && form?.test(text) === false))
      throw new Failure(400, 'FINANCE_INVALID_ARGUMENT')
    return text
  }
  return {
    legal_name: detail('legal_name'),
    billing_email: detail('billing_email', /^\S+@\S+$/),
    tax_type: detail('tax_type'),
    tax_id: detail('tax_id'),
    country_code: detail('country_code', /^[A-Z]{2}$/),
    address_line1: detail('address_line1'),
    address_line2: detail('address_line2'),
    city: detail('city'),
    region: detail('region'),
    postal_code: detail('postal_code'),
  }
}

/**
 * The number is raised to upper case before the search, so `inv-1` finds `INV-1`. A draft gets the
 * same answer as an unknown number.
 */
function issuedInvoice({ invoices }: Books, number: string) {
  const booked = invoices.find(({ invoice }) => invoice.invoice_no === number.toUpperCase())
  if (!booked || booked.invoice.status === 'INVOICE_STATUS_DRAFT') throw new Failure(404, 'INVOICE_NOT_FOUND')
  return booked
}

export default controlPlane(
  get('/finance/billing-profile', (call): BillingProfileAnswer => ({
    profile: managedBooks(call).profile,
    team_display_name: call.team.name,
  })),

  put('/finance/billing-profile', (call): BillingProfileAnswer => {
    const books = managedBooks(call)
    books.profile = checkedProfile(call)
    return { profile: books.profile, team_display_name: call.team.name }
  }),

  get('/finance/invoices/{number}/document', (call): InvoiceDocument => {
    const { invoice, lines, receipts } = issuedInvoice(managedBooks(call), call.params.number)
    return { invoice, lines, receipts, team_display_name: call.team.name }
  }),

  patch('/finance/invoices/{number}/buyer-info', (call) => {
    const books = managedBooks(call)
    const { invoice } = issuedInvoice(books, call.params.number)
    if (invoice.status === 'INVOICE_STATUS_VOID') throw new Failure(409, 'INVOICE_ALREADY_VOIDED')
    // The check comes before the first write, so a refused profile leaves both the invoice and the
    // books as they were.
    const profile = checkedProfile(call)
    // Changes the booked invoice in place, so later reads of the document show the new buyer.
    Object.assign(invoice, buyerOf(profile))
    if (call.body<BuyerInfoUpdate>().save_as_workspace_default) books.profile = profile
    return { invoice }
  }),
)
