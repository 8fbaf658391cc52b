/** The addresses at which a payment or a set-up comes back from its provider, and what they carry. */
import { firstQueryValue } from './query-values'

type Query = Record<string, unknown>
type SetupOptions = { setAsDefault?: boolean; retryOpenInvoice?: boolean; flow?: string }

export const BILLING_CHECKOUT_RETURN_PATH = '/settings/billing/return'
export const BILLING_PAGE_PATH = '/settings/billing'

function withQuery(path: string, parameters: Record<string, string | undefined>): string {
  const given = Object.entries(parameters).filter(
    (entry): entry is [string, string] => entry[1] !== undefined,
  )
  return given.length > 0 ? `${path}?${new URLSearchParams(given)}` : path
}

export const buildBillingCheckoutReturnPath = (
  payment: { intentId?: string; subscriptionInvoiceId?: string; flow?: string } = {},
) =>
  withQuery(BILLING_CHECKOUT_RETURN_PATH, {
    intent_id: payment.intentId || undefined,
    subscription_invoice_id: payment.subscriptionInvoiceId || undefined,
    flow: payment.flow || undefined,
  })

/** Names the team in a return address, since another one may be the current one by then. */
export const withTeam = (path: string, teamId: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${new URLSearchParams({ team_id: teamId })}`

const setupParameters = ({ setAsDefault, retryOpenInvoice, flow }: SetupOptions) => ({
  set_as_default: setAsDefault === false ? '0' : undefined,
  retry_open_invoice: retryOpenInvoice ? '1' : undefined,
  flow: flow && flow !== 'setup' ? flow : undefined,
})

/** The return address for the request that creates a set-up, when its mandate is not known yet. */
export const buildPaymentMethodSetupBaseReturnPath = (options: SetupOptions = {}) =>
  withQuery(BILLING_PAGE_PATH, setupParameters(options))

export const buildPaymentMethodSetupReturnPath = (setup: SetupOptions & { mandateId: string }) =>
  withQuery(BILLING_PAGE_PATH, { setup_mandate_id: setup.mandateId, ...setupParameters(setup) })

export function parsePaymentMethodSetupReturnQuery(query: Query) {
  const mandateId = firstQueryValue(query.setup_mandate_id)
  if (!mandateId) return null
  return {
    mandateId,
    setAsDefault: firstQueryValue(query.set_as_default) !== '0',
    retryOpenInvoice: firstQueryValue(query.retry_open_invoice) === '1',
    flow: firstQueryValue(query.flow) || 'setup',
  }
}

const hint = (value: unknown) => firstQueryValue(value).toLowerCase()

export const hasCancelHint = (query: Query) =>
  hint(query.checkout) === 'cancel' ||
  ['1', 'true'].includes(hint(query.canceled) || hint(query.cancelled)) ||
  hint(query.type) === 'cancel_url' ||
  ['canceled', 'cancelled'].includes(hint(query.redirect_status))

/** Anybody can write a hint into an address: it never settles a payment. */
export const hasNegativeCheckoutReturnHint = (query: Query) =>
  hasCancelHint(query) || hint(query.type) === 'fail_url' || hint(query.redirect_status) === 'failed'

export const hasPositiveCheckoutReturnHint = (query: Query) =>
  !hasNegativeCheckoutReturnHint(query) &&
  (hint(query.redirect_status) === 'succeeded' ||
    hint(query.type) === 'success_url' ||
    hint(query.status) === 'success' ||
    !!hint(query.payment_intent_id))
