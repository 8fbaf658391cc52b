/** Properties come from a model: each is made into what its renderer needs. */
import { h, type VNodeChild } from 'vue'
import type { OpenRecord } from '@/utils/records'
import { asList, finiteNumber } from '@/utils/records'
import { splitScriptRuns } from '@/utils/script-runs'
import { formatStateValue } from '../state/action-prompt'
import { isPlainObject } from '../state/pointers'

export const textOf = formatStateValue

/** The number that a value stands for; undefined if it is none. */
export function numberOf(value: unknown): number | undefined {
  const number = typeof value === 'object' || value === '' ? NaN : Number(value)
  return Number.isFinite(number) ? number : undefined
}

export const objectsIn = (list: unknown): OpenRecord[] => asList(list).filter(isPlainObject)

/** The value if it is one of the allowed ones. */
export const among = <const Value extends string>(value: unknown, allowed: readonly Value[]) =>
  allowed.find((each) => each === value)

/** The entry of a table for a value, if there is one. */
export const lookUp = <Result>(table: Record<string, Result>, value: unknown): Result | undefined =>
  Object.hasOwn(table, textOf(value)) ? table[textOf(value)] : undefined

/** The entries that have a value, the first for each value. */
export function entriesWithValue(list: unknown): (OpenRecord & { value: string })[] {
  const byValue = new Map<string, OpenRecord & { value: string }>()
  for (const entry of objectsIn(list)) {
    const { value } = entry
    if (typeof value === 'string' && !byValue.has(value)) byValue.set(value, { ...entry, value })
  }
  return [...byValue.values()]
}

export const sanitizeOptions = (list: unknown) =>
  entriesWithValue(list).map(({ value, label }) => ({ value, label: textOf(label ?? value) }))

/** A text in the weights and sizes that the chat gives each script. */
export const renderScriptText = (value: unknown): VNodeChild[] =>
  splitScriptRuns(textOf(value)).map(({ script, text }, key) =>
    h('span', { key, class: `chat-${script}` }, text),
  )

const PREFIX_CURRENCY_UNITS = new Set(['$', 'US$', 'HK$', 'NT$', '¥', '￥', 'CN¥', 'JP¥', '€', '£', '₩'])
const numberFormat = new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 })

export function formatChartValue(value: number, rawUnit = ''): string {
  // Also turns minus zero into zero.
  const number = finiteNumber(value) || 0
  const unit = rawUnit.trim()
  if (PREFIX_CURRENCY_UNITS.has(unit))
    return `${number < 0 ? '-' : ''}${unit}${numberFormat.format(Math.abs(number))}`
  return numberFormat.format(number) + (unit === '' || unit === '%' ? unit : ` ${unit}`)
}
