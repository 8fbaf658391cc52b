/** What the usage page makes of its address and of the server's figures. */
import { type CalendarDate, parseDate } from '@internationalized/date'
import type { ModelTokenUsage, TokenUsageRecord, TokenUsageReport } from '@tavro/sdk'
import { formatCreditMicros } from '@/composables/api/billing/billing-formatters'
import { externalAgentDisplayName } from '@/utils/external-agents'
import { usageBucketTypes, type UsageTally } from '@/utils/token-usage'
import type { Translate } from '@/utils/translate'

export const RECORDS_PAGE_SIZE = 20
/** The filter value that lets everything through. */
export const ALL = 'all'

/** An address may name the year 1; drawing every day since then would freeze the window. */
const LONGEST_AXIS_YEARS = 10

export function parseDay(text: string): CalendarDate | undefined {
  try {
    return parseDate(text)
  } catch {
    // The address can hold anything.
    return undefined
  }
}

/** The days from `from` up to, but without, `to`; none after today. */
export function dayAxis(from: string, to: string, today: CalendarDate): string[] {
  const start = parseDay(from)
  const end = parseDay(to)
  if (!start || !end) return []
  const earliest = today.subtract({ years: LONGEST_AXIS_YEARS })
  const days: string[] = []
  let day = start.compare(earliest) < 0 ? earliest : start
  while (day.compare(end) < 0 && day.compare(today) <= 0) {
    days.push(day.toString())
    day = day.add({ days: 1 })
  }
  return days
}

export function pageNumber(text: string): number {
  const page = Number.parseInt(text, 10)
  return page > 0 ? page : 1
}

/** A session type that the client doesn't know has no bucket, so its figures are zero. */
export const activeBuckets = (type: string) =>
  usageBucketTypes.filter((bucket) => type === ALL || bucket === type)

export const hasUsageData = (report: TokenUsageReport) =>
  [...usageBucketTypes, 'by_model' as const].some((list) => report[list]?.length)

export const formatPercent = (percent: number) => `${percent.toFixed(1)}%`

export function cacheFigures({ input, cacheRead }: UsageTally) {
  const days = input.daily.map((tokens, index) => ({ tokens, cached: cacheRead.daily[index] ?? 0 }))
  return {
    uncached: days.map(({ tokens, cached }) => Math.max(tokens - cached, 0)),
    hitRates: days.map(({ tokens, cached }) => (tokens > 0 ? Math.round((cached / tokens) * 1000) / 10 : 0)),
    averageHitRate: input.total > 0 ? formatPercent((cacheRead.total / input.total) * 100) : '-',
  }
}

export function modelLabel({ model_name, model_slug, provider_name }: ModelTokenUsage): string {
  const name = model_name || model_slug || ''
  return provider_name ? `${name} (${provider_name})` : name
}

export function harnessLabel({ session_type, harness }: TokenUsageRecord, t: Translate): string {
  if (session_type === 'memory') return t('usage.memory')
  if (harness === 'model') return 'Tavro'
  return harness === 'acp_agent' ? 'ACP' : externalAgentDisplayName(harness, t('usage.unknown'))
}

export const nameOrUnknown = (name: string | undefined, t: Translate) =>
  !name || name.toLowerCase() === 'unknown' ? t('usage.unknown') : name

/** Written in the language of the page, unlike an amount on a bill. */
export const formatCost = (micros: number | undefined, locale: string) =>
  Number(micros ?? Number.NaN) >= 0 ? `${formatCreditMicros(micros, locale)} Credits` : '-'

/** Empty for a page without records. */
export function paginationSummary(page: number, total: number): string {
  const first = (page - 1) * RECORDS_PAGE_SIZE + 1
  return first > total ? '' : `${first}-${Math.min(page * RECORDS_PAGE_SIZE, total)} / ${total}`
}
