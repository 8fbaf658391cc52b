import { defineDirective, type DirectiveDefinition, resolvePropValue } from '@json-render/core'
import { formatDirective, standardDirectives } from '@json-render/directives'
import { clamp } from '@vueuse/core'
import { z } from 'zod'
import { type OpenRecord, trimmedText } from '@/utils/records'
import { isPlainObject } from './pointers'

const CURRENCY_ALIASES = new Map(
  Object.entries({
    CNY: ['RMB', 'CNH', '¥', '￥', 'CN¥', '元'],
    USD: ['$', 'US$'],
    HKD: ['HK$'],
    TWD: ['NT$'],
    EUR: ['€'],
    GBP: ['£'],
    KRW: ['₩'],
    JPY: ['JP¥'],
  }).flatMap(([code, aliases]) => aliases.map((alias) => [alias, code])),
)

export function normalizeSafeLocale(raw: unknown): string | undefined {
  const tag = trimmedText(raw).replaceAll('_', '-')
  return attempt(() => Intl.getCanonicalLocales(tag)[0])
}

function currencyCode(text: string): string | undefined {
  if (!text) return 'USD'
  const upper = text.toUpperCase()
  return CURRENCY_ALIASES.get(upper) ?? (/^[A-Z]{3}$/.test(upper) ? upper : undefined)
}

function clampedOptions(raw: unknown): OpenRecord {
  const options = isPlainObject(raw) ? { ...raw } : {}
  const { minimumFractionDigits: least, maximumFractionDigits: most } = options
  const lowest = typeof least === 'number' ? clamp(Math.trunc(least), 0, 20) : 0
  if (typeof least === 'number') options.minimumFractionDigits = lowest
  if (typeof most === 'number') options.maximumFractionDigits = clamp(Math.trunc(most), lowest, 20)
  return options
}

/** `Intl` throws on any locale or option that it doesn't know; every caller has something plainer to show then. */
function attempt<Result>(format: () => Result): Result | undefined {
  try {
    return format()
  } catch {
    return undefined
  }
}

function toDate(value: unknown): Date {
  if (value instanceof Date) return value
  return new Date(typeof value === 'string' || typeof value === 'number' ? value : NaN)
}

/** The standard `$format`, for parameters that a model made up. */
export const safeFormatDirective = defineDirective({
  name: '$format',
  description: formatDirective.description,
  schema: z.object({
    $format: z.enum(['date', 'currency', 'number', 'percent']),
    value: z.unknown(),
    locale: z.unknown().optional(),
    currency: z.unknown().optional(),
    notation: z.string().optional(),
    style: z.string().optional(),
    options: z.record(z.string(), z.unknown()).optional(),
    now: z.number().optional(),
  }),
  resolve(raw, context) {
    const value = resolvePropValue(raw.value, context)
    const locale = normalizeSafeLocale(resolvePropValue(raw.locale, context))
    const options = clampedOptions(raw.options)
    const standard = (usable: Date | number, currency?: string) =>
      // The standard directive resolves its value again, which would make an empty object of a date.
      attempt(() => formatDirective.resolve({ ...raw, value: +usable, locale, currency, options }, context))

    if (raw.$format === 'date') {
      if (value === undefined || value === null || value === '') return ''
      const date = toDate(value)
      return Number.isNaN(date.getTime()) ? String(value) : (standard(date) ?? date.toISOString())
    }

    const number = Number(value)
    if (value === undefined) return raw.$format === 'percent' ? '0%' : '0'
    if (!Number.isFinite(number)) return String(value)
    if (raw.$format !== 'currency') return standard(number) ?? String(number)

    const currency = trimmedText(resolvePropValue(raw.currency, context))
    const code = currencyCode(currency)
    const formatted = code && standard(number, code)
    if (formatted) return formatted
    const amount = attempt(() => Math.abs(number).toLocaleString(locale, options)) ?? Math.abs(number)
    return `${number < 0 ? '-' : ''}${currency || '$'}${amount}`
  },
})

export const generativeUiDirectives: DirectiveDefinition[] = standardDirectives.map((directive) =>
  directive.name === '$format' ? safeFormatDirective : directive,
)
