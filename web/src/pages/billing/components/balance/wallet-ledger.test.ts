/*
 * Checks two parts of the wallet ledger: the label chosen for an entry, using a translator that
 * returns its key, and the UTC bounds of a picked day.
 */
import { CalendarDate } from '@internationalized/date'
import { expect, it } from 'vitest'
import { timeBoundsOf } from './useWalletLedger'
import { resolveWalletTransactionTypeLabel } from './wallet-transaction-formatters'

// The first row is a TOPUP that still reads as expired, because that reference is tested before
// the type.
it.each([
  [{ type: 'TOPUP', reference_type: 'credit_expiry' }, 'promoExpired'],
  [{ type: 'topup', funding_type: 'wallet_funding_type_promotional' }, 'promoGranted'],
  [{ type: 'TOPUP', reference_type: 'wallet_debt' }, 'topUp'],
  [{ type: 'CHARGE', reference_type: 'chargeback' }, 'disputeDeduction'],
  [{ type: 'CHARGE', reference_type: ' INVOICE' }, 'invoicePayment'],
  [{ type: 'REFUND', direction: 'credit' }, 'refundToBalance'],
  [{ type: 'REFUND', direction: 'DEBIT' }, 'topUpRefunded'],
  [{ type: 'SOMETHING_NEW' }, 'balanceUpdate'],
])('calls %j %s', (entry, kind) => {
  expect(resolveWalletTransactionTypeLabel(entry, (key) => key)).toBe(
    `billing.walletTransactions.types.${kind}`,
  )
})

it('covers one whole local day, also the one on which the clocks change', () => {
  // Berlin moves from UTC+1 to UTC+2 on this day, so it lasts 23 hours.
  expect(timeBoundsOf({ start: new CalendarDate(2025, 3, 30), end: undefined }, 'Europe/Berlin')).toEqual({
    start: '2025-03-29T23:00:00.000Z',
    end: '2025-03-30T21:59:59.999Z',
  })
})
