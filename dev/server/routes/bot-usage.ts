import type { DailyTokenUsage } from '@tavro/sdk'
import { dataPlane, get } from '../core/route'
import type { Bot } from '../world/bots'

const DAY_MS = 24 * 3600_000

/** Made up from the date, so that every request tells the same: busy on weekdays, quiet on weekends. */
function dailyUsage(bot: Bot, dailyTokens: number, query: URLSearchParams): DailyTokenUsage[] {
  const rows: DailyTokenUsage[] = []
  const firstDay = Math.ceil(Date.parse(bot.createdAt) / DAY_MS)
  for (let day = firstDay; bot.active && day * DAY_MS < Date.now(); day += 1) {
    const date = new Date(day * DAY_MS)
    const swing = 0.45 + Math.abs(Math.sin(day * 12.9898 + firstDay))
    const input = Math.round(dailyTokens * swing * (date.getUTCDay() % 6 === 0 ? 0.2 : 1))
    rows.push({
      day: date.toISOString().slice(0, 10),
      input_tokens: input,
      output_tokens: Math.round(input * 0.21),
      cache_read_tokens: Math.round(input * 0.62),
      reasoning_tokens: Math.round(input * 0.06),
    })
  }
  return rows.filter(({ day }) => day >= (query.get('from') ?? '') && day < (query.get('to') ?? '9999'))
}

export default dataPlane(
  get('/bots/{bot_id}/token-usage', ({ bot, query }) => ({
    chat: dailyUsage(bot, 84_000, query),
    schedule: dailyUsage(bot, 11_000, query),
    memory: dailyUsage(bot, 3_000, query),
    discuss: [],
    acp_agent: [],
  })),
)
