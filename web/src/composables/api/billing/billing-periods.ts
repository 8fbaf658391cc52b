/** Billing periods are ISO-8601 durations of one unit, such as "P1M". */
import type { Translate } from '@/utils/translate'

type PeriodText = string | null | undefined
type Unit = keyof typeof UNITS

export interface BillingPeriod {
  count: number
  unit: Unit
  normalized: string
}

const UNITS = {
  D: { rank: 0, name: 'day', days: 1, months: 0 },
  W: { rank: 1, name: 'week', days: 7, months: 0 },
  M: { rank: 2, name: 'month', days: 30, months: 1 },
  Y: { rank: 3, name: 'year', days: 365, months: 12 },
}

const ONLY_LABELS: Record<string, string> = {
  P1M: 'billing.plans.monthlyOnly',
  P3M: 'billing.plans.quarterlyOnly',
  P1Y: 'billing.plans.yearlyOnly',
}

export function parseBillingPeriod(text: PeriodText): BillingPeriod | null {
  const [, digits, unit] = /^P(\d+)([DWMY])$/.exec(text?.trim().toUpperCase() ?? '') ?? []
  const count = Number(digits)
  if (!Number.isSafeInteger(count) || count === 0) return null
  return { count, unit: unit as Unit, normalized: `P${count}${unit}` }
}

/** Orders by unit first, not by length: 24 months come before one year. */
export const compareBillingPeriods = (a: BillingPeriod, b: BillingPeriod) =>
  UNITS[a.unit].rank - UNITS[b.unit].rank || a.count - b.count

const monthsOf = ({ count, unit }: BillingPeriod) => count * UNITS[unit].months
const daysOf = ({ count, unit }: BillingPeriod) => count * UNITS[unit].days

/** How many of the shorter period fit into the longer one. */
export const periodMultiplier = (longer: BillingPeriod, shorter: BillingPeriod) =>
  monthsOf(longer) && monthsOf(shorter)
    ? monthsOf(longer) / monthsOf(shorter)
    : daysOf(longer) / daysOf(shorter)

/** Null for a free plan and for a price that is agreed with sales. */
export function usablePrice(price: number | string | null | undefined): number | null {
  const amount = Number(price)
  return Number.isFinite(amount) && amount > 0 ? amount : null
}

/** For comparing prices of different periods; never an amount to show or charge. */
export function normalizePriceToMonthlyMinor(price: number | string | null | undefined, text: PeriodText) {
  const amount = usablePrice(price)
  const period = parseBillingPeriod(text)
  if (!amount || !period) return amount
  return monthsOf(period) ? amount / monthsOf(period) : (amount / daysOf(period)) * UNITS.M.days
}

const counted = (group: string, { count, unit }: BillingPeriod, t: Translate) =>
  t(`billing.${group}.${UNITS[unit].name}`, { count }, count)

export function billingPeriodSuffix(text: PeriodText, t: Translate): string {
  const period = parseBillingPeriod(text)
  return period ? counted('periodSuffix', period, t) : ''
}

export function billingPeriodName(text: PeriodText, t: Translate): string {
  const period = parseBillingPeriod(text)
  if (!period) return ''
  return period.normalized === 'P3M' ? t('billing.periodName.quarter') : counted('periodName', period, t)
}

export function billingPeriodOnlyLabel(text: PeriodText, t: Translate): string {
  const period = parseBillingPeriod(text)
  if (!period) return ''
  const key = ONLY_LABELS[period.normalized] ?? 'billing.plans.periodOnly'
  return t(key, { period: billingPeriodName(text, t) || period.normalized })
}
