/** Labels for the entries of the wallet's ledger. They never show one of the server's own values. */
import type { BadgeVariant } from '@tavro/ui'
import type { WalletTransaction } from '@/composables/api/billing/billing-types'
import { trimmedText } from '@/utils/records'
import type { Translate } from '@/utils/translate'

/**
 * Makes the comparisons below indifferent to case and surrounding spaces, so ' topup' and 'TOPUP'
 * match alike.
 */
const upper = (text: string | undefined) => trimmedText(text).toUpperCase()

export const isWalletTransactionCredit = (entry: WalletTransaction) => upper(entry.direction) === 'CREDIT'

export const isPromotionalWalletTransaction = (entry: WalletTransaction) =>
  upper(entry.funding_type) === 'WALLET_FUNDING_TYPE_PROMOTIONAL'

/**
 * The first matching test wins, so the order of the lines is part of the rule. A TOPUP with
 * reference 'wallet_debt' returns 'topUp' at the type test and does not reach the debt test.
 */
function kindOf(entry: WalletTransaction): string {
  const type = upper(entry.type)
  const reference = trimmedText(entry.reference_type).toLowerCase()
  // A missing or unknown direction counts as a debit, so a REFUND without one becomes
  // 'topUpRefunded'.
  const isCredit = isWalletTransactionCredit(entry)
  if (reference === 'credit_expiry') return 'promoExpired'
  if (reference === 'promo_block_revoke' || reference === 'admin_revoke_promo') return 'promoRevoked'
  if (reference === 'grant') return 'promoGranted'
  if (type === 'TOPUP') return isPromotionalWalletTransaction(entry) ? 'promoGranted' : 'topUp'
  if (reference === 'wallet_debt') return 'debtRecovery'
  // Has to come before the CHARGE test, which would call a disputed charge 'usageCharge'.
  if (reference === 'chargeback') return isCredit ? 'disputeReinstated' : 'disputeDeduction'
  if (type === 'CHARGE') return reference === 'invoice' ? 'invoicePayment' : 'usageCharge'
  if (type === 'REFUND') return isCredit ? 'refundToBalance' : 'topUpRefunded'
  if (type === 'ADJUST') return isCredit ? 'creditAdjustment' : 'debitAdjustment'
  // A type unknown here ends as 'balanceUpdate', so the translation key is always one of the fixed
  // names above.
  return type === 'MIGRATION' || type === 'LEGACY_ABSORB' ? 'carryOver' : 'balanceUpdate'
}

export const resolveWalletTransactionTypeLabel = (entry: WalletTransaction, t: Translate) =>
  t(`billing.walletTransactions.types.${kindOf(entry)}`)

const ORIGINS = new Map<string | undefined, string>([
  ['PROMO_CREDIT_ORIGIN_REWARD', 'reward'],
  ['PROMO_CREDIT_ORIGIN_MANUAL', 'manual'],
  ['PROMO_CREDIT_ORIGIN_MIGRATION', 'migration'],
])

/**
 * The origin must match a map key exactly, since it is neither trimmed nor put in capitals as the
 * ledger fields are. Anything else, undefined included, reads 'unknown'.
 */
export const resolvePromoCreditOriginLabel = (origin: string | undefined, t: Translate) =>
  t(`billing.promoCredits.origin.${ORIGINS.get(origin) ?? 'unknown'}`)

const STATUSES = new Map<string | undefined, [BadgeVariant, string]>([
  ['PROMO_CREDIT_BLOCK_STATUS_AVAILABLE', ['success', 'available']],
  ['PROMO_CREDIT_BLOCK_STATUS_DEPLETED', ['secondary', 'depleted']],
  ['PROMO_CREDIT_BLOCK_STATUS_EXPIRED', ['warning', 'expired']],
  ['PROMO_CREDIT_BLOCK_STATUS_REVOKED', ['destructive', 'revoked']],
])

export function resolvePromoCreditStatusMeta(status: string | undefined, t: Translate) {
  // The pair keeps badge colour and text together, and the fallback covers both for a status
  // without an entry.
  const [variant, key] = STATUSES.get(status) ?? ['default', 'unknown']
  return { variant, label: t(`billing.promoCredits.status.${key}`) }
}
