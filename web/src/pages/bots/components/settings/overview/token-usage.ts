import type { DailyTokenUsage, TokenUsageReport } from '@tavro/sdk'

const DAYS = 30

/** The local dates of the last thirty days, and the range that asks for them. */
export function usagePeriod(today: Date) {
  const dateAt = (offset: number) =>
    new Date(Date.UTC(today.getFullYear(), today.getMonth(), today.getDate() + offset))
      .toISOString()
      .slice(0, 10)
  const days = Array.from({ length: DAYS }, (_, index) => dateAt(index - DAYS + 1))
  return { days, range: { from: dateAt(1 - DAYS), to: dateAt(1) } }
}

const sum = (counts: number[]) => counts.reduce((total, count) => total + count, 0)

/** Only chats and schedules count. */
export function summarizeUsage({ chat, schedule }: TokenUsageReport, days: string[]) {
  const buckets = [chat, schedule].map((rows) => new Map(rows?.map((row) => [row.day, row])))
  const daily = (field: Exclude<keyof DailyTokenUsage, 'day'>) =>
    days.map((day) => sum(buckets.map((rows) => rows.get(day)?.[field] ?? 0)))
  const dailyInput = daily('input_tokens')
  const dailyOutput = daily('output_tokens')
  const input = sum(dailyInput)
  const output = sum(dailyOutput)
  const cacheHit = input > 0 ? `${Math.round((sum(daily('cache_read_tokens')) / input) * 100)}%` : undefined
  return { dailyInput, dailyOutput, input, output, total: input + output, cacheHit }
}

/** An unknown count is a dash, never a zero. */
export function formatNumber(count: number | undefined): string {
  if (count === undefined) return '—'
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`
  return count >= 1000 ? `${(count / 1000).toFixed(1)}K` : String(count)
}
