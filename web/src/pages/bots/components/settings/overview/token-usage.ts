import type { TokenUsageReport } from '@tavro/sdk'
import { tallyUsage } from '@/utils/token-usage'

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

/** Sums up the tokens of chats and schedules only. */
export function summarizeUsage(report: TokenUsageReport, days: string[]) {
  const { input, output, cacheRead } = tallyUsage(report, ['chat', 'schedule'], days)
  return {
    dailyInput: input.daily,
    dailyOutput: output.daily,
    input: input.total,
    output: output.total,
    total: input.total + output.total,
    cacheHit: input.total > 0 ? `${Math.round((cacheRead.total / input.total) * 100)}%` : undefined,
  }
}
