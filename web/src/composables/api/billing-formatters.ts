import type { Int64 } from './billing-types'

const MICROS_PER_CREDIT = 1_000_000

/** For display only: exact amounts stay in micros. */
export const formatCreditMicros = (micros?: Int64 | null) =>
  (Number(micros ?? 0) / MICROS_PER_CREDIT).toLocaleString(undefined, { maximumFractionDigits: 2 })
