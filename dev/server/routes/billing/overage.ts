/*
 * Reads and replaces a team's overage settings, with a revision that keeps one writer from
 * overwriting another's change unseen.
 */
import type {
  BillingSettings,
  BillingSettingsInput,
} from '../../../../web/src/composables/api/billing/billing-types'
import { Failure } from '../../core/failure'
import { controlPlane, get, put } from '../../core/route'
import { managedBooks } from '../../world/billing'

/**
 * Holds until the first write. That write must therefore expect revision `0`, and it stores
 * revision `1`.
 */
const UNSET: BillingSettings = { revision: '0', overage_enabled: false, overage_cap_credit_micros: '0' }

export default controlPlane(
  get('/llm/billing-settings', (call) => managedBooks(call).overage ?? UNSET),

  put('/llm/billing-settings', (call): BillingSettings => {
    const books = managedBooks(call)
    const wish = call.body<BillingSettingsInput>('expected_revision', 'overage_cap_credit_micros')
    const { revision } = books.overage ?? UNSET
    // The cap stays a string of 1 to 19 digits, so `-5` and `1.5` fail. A malformed cap gets its
    // 400 even when the revision is stale too.
    if (!/^\d{1,19}$/.test(wish.overage_cap_credit_micros)) throw new Failure(400, 'FINANCE_INVALID_ARGUMENT')
    if (wish.expected_revision !== revision) throw new Failure(409, 'LLM_GATEWAY_BILLING_SETTINGS_CONFLICT')
    books.overage = {
      revision: String(Number(revision) + 1),
      overage_enabled: wish.overage_enabled === true,
      overage_cap_credit_micros: wish.overage_cap_credit_micros,
    }
    return books.overage
  }),
)
