/** Adds up and shortens the token counts of a bot's usage report. */
import type { DailyTokenUsage, TokenUsageReport } from '@tavro/sdk'

/** The session types. A report has a list of days for each. */
export const usageBucketTypes = ['chat', 'discuss', 'acp_agent', 'schedule', 'memory'] as const
export type UsageBucket = (typeof usageBucketTypes)[number]
export type UsageTally = ReturnType<typeof tallyUsage>

const sum = (counts: number[]) => counts.reduce((total, count) => total + count, 0)

/** Each kind of token by day and in total. Rows of other days are left out. */
export function tallyUsage(report: TokenUsageReport, buckets: readonly UsageBucket[], days: string[]) {
  const rowsByDay = buckets.map((bucket) => new Map(report[bucket]?.map((row) => [row.day, row])))
  function tally(field: Exclude<keyof DailyTokenUsage, 'day'>) {
    const daily = days.map((day) => sum(rowsByDay.map((rows) => rows.get(day)?.[field] ?? 0)))
    return { daily, total: sum(daily) }
  }
  return {
    input: tally('input_tokens'),
    output: tally('output_tokens'),
    cacheRead: tally('cache_read_tokens'),
    reasoning: tally('reasoning_tokens'),
  }
}

export function formatTokenCount(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`
  return count >= 1000 ? `${(count / 1000).toFixed(1)}K` : String(count)
}

/** An unknown count is a dash, never a zero. */
export const formatNumber = (count: number | undefined) =>
  count === undefined ? '—' : formatTokenCount(count)
