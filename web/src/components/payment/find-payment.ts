/** Looks whether the server knows of a top-up whose answer was lost. */
import { centsOf } from '@/composables/api/billing/billing-formatters'
import type { WalletTransactionsPage } from '@/composables/api/billing/billing-types'
import { readOrNull } from '@/composables/api/billing/settlement-polls'
import { forTeam, platformJsonOrNull } from '@/lib/platform-api'
import type { OpenRecord } from '@/utils/records'

/** This computer's clock may be wrong by hours. */
const NEAR_MS = 24 * 3600_000
const LATEST_TOPUPS = '/finance/wallet/transactions?limit=50&offset=0&category=TOPUP'

async function isInLedger({ teamId, amountCents }: OpenRecord, sentAt: number): Promise<boolean> {
  const page = await readOrNull(
    async (signal) =>
      (await platformJsonOrNull<WalletTransactionsPage>(LATEST_TOPUPS, {
        ...forTeam(String(teamId)),
        signal,
      })) ?? {},
  )
  if (!page) return true
  return !!page.transactions?.some(
    ({ amount, occurred_at }) =>
      centsOf(amount) === amountCents && !(Math.abs(Date.parse(occurred_at ?? '') - sentAt) > NEAR_MS),
  )
}

/** Whether an order may have been paid. True as well when nothing can be read, or nothing would tell. */
export async function mayBePaid(order: OpenRecord, sentAt: number): Promise<boolean> {
  // Only a saved method is charged by the call itself, and appears in the ledger soon afterwards.
  return !order.paymentInstrumentId || isInLedger(order, sentAt)
}
