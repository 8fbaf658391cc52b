/** The providers' decline words and the issuers' response codes, by what the payer can do about them. */
const CODES_BY_REASON = {
  INSUFFICIENT_FUNDS: 'insufficient_funds not_sufficient_funds low_balance 51',
  EXPIRED_CARD: 'expired_card card_expired 54',
  INVALID_CVC: `invalid_cvc incorrect_cvc incomplete_cvc security_code_invalid invalid_security_code cvc_check_failed
    cvv_failure n7 82`,
  INVALID_CARD: `invalid_card incorrect_number invalid_number incomplete_number invalid_card_number
    invalid_expiry_month invalid_expiry_year invalid_expiry_date incomplete_expiry invalid_account no_such_issuer 14 15`,
  AUTHENTICATION_REQUIRED: `authentication_required authentication_failed card_not_authenticated three_d_secure_failed
    three_ds_authentication_failed 3ds_failed 3ds_authentication_failed 3ds_liability_shift_failed 3ds_not_supported
    no_3ds_liability_shift payment_intent_authentication_failure setup_intent_authentication_failure sca_required
    offline_pin_required online_pin_required pin_try_exceeded 65`,
  VELOCITY_EXCEEDED: `velocity_exceeded card_velocity_exceeded withdrawal_count_limit_exceeded
    withdrawal_amount_limit_exceeded amount_limit_exceeded transaction_limit_exceeded exceeds_withdrawal_limit 61`,
  RESTRICTED_CARD: `restricted_card do_not_honor issuer_declined_do_not_honor transaction_not_allowed
    service_not_allowed fraudulent suspected_fraud lost_card stolen_card pickup_card merchant_blacklist
    security_violation card_not_supported currency_not_supported 05 57 59 62 63`,
  GENERIC_DECLINE: 'generic_decline card_declined',
}

/**
 * Turns the lists around, from reason to codes into code to reason. Splitting at any run of blanks
 * lets a list go over several lines. A code must stand under one reason only, since a later entry
 * would replace an earlier one.
 */
const DECLINE_REASON_MAP = new Map(
  Object.entries(CODES_BY_REASON).flatMap(([reason, codes]) =>
    codes.split(/\s+/).map((code) => [code, reason]),
  ),
)

export function normalizeDeclineReason(rawCode: string | null | undefined): string {
  // Brings a code into the spelling of the lists: "Do-Not-Honor" becomes "do_not_honor". Figures
  // stay text, so "05" is found and "5" is not.
  const words = rawCode?.toLowerCase().match(/[a-z0-9]+/g) ?? []
  // A missing, empty or unknown code counts as a generic decline.
  return DECLINE_REASON_MAP.get(words.join('_')) ?? 'GENERIC_DECLINE'
}

/**
 * A blank code gives the general message, while an unknown one gives that of `GENERIC_DECLINE`.
 * Each reason in `CODES_BY_REASON` therefore needs a translation under its own key.
 */
export const resolvePaymentDeclineMessage = (
  rawCode: string | null | undefined,
  t: (key: string) => string,
) =>
  t(
    rawCode?.trim()
      ? `errors.PAYMENT_DECLINED__${normalizeDeclineReason(rawCode)}`
      : 'errors.PAYMENT_DECLINED',
  )
