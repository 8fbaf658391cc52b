/** A bot's model calls, made up from the date so that every request tells the same. The report adds them up. */
import type { DailyTokenUsage, ModelTokenUsage } from '@tavro/sdk'
import { limitOf, pageOf } from '../core/paging'
import { dataPlane, get } from '../core/route'
import { stableId } from '../seed/sections'
import type { Bot } from '../world/bots'

const DAY_MS = 24 * 3600_000

/**
 * The price stays outside `names`, because `names` is spread into the records and the report.
 */
const model = (slug: string, name: string, provider: string, microsPerToken: number) => ({
  names: { model_id: stableId(`model ${slug}`), model_slug: slug, model_name: name, provider_name: provider },
  microsPerToken,
})
const SWIFT = model('swift', 'Swift', 'Tavro', 7)
const DEEP = model('deep', 'Deep', 'Tavro', 60)
/** A model that the team pays for at the vendor, with its own key. */
const OWN_KEY = model('gpt-4.1', 'GPT-4.1', 'OpenAI', 0)

/** The calls of a working day, in order. A weekend has only the first three. */
const ROUTINE = [
  { hour: 0.1, type: 'schedule', harness: 'model', model: SWIFT, tokens: 11_000 },
  { hour: 2, type: 'memory', harness: 'model', model: SWIFT, tokens: 3_000 },
  { hour: 8.5, type: 'chat', harness: 'model', model: DEEP, tokens: 17_000 },
  { hour: 9.7, type: 'chat', harness: 'model', model: SWIFT, tokens: 9_000 },
  { hour: 11.2, type: 'chat', harness: 'model', model: DEEP, tokens: 31_000 },
  { hour: 13.4, type: 'acp_agent', harness: 'codex', model: OWN_KEY, tokens: 24_000 },
  { hour: 14.9, type: 'discuss', harness: 'model', model: SWIFT, tokens: 6_000 },
  { hour: 16.3, type: 'chat', harness: 'model', model: DEEP, tokens: 27_000 },
]

/**
 * Makes the calls of one UTC day, counted from 1970. The numbers depend only on the bot, the day
 * and the place in the routine, never on chance, so pages and totals agree between requests.
 */
function callsOn(bot: Bot, day: number) {
  // Sunday is 0 and Saturday is 6, the two weekdays that leave no remainder when divided by 6.
  const isWeekend = new Date(day * DAY_MS).getUTCDay() % 6 === 0
  const botOffset = Date.parse(bot.createdAt) % 997
  return ROUTINE.slice(0, isWeekend ? 3 : undefined).map((call, index) => {
    // Lies between 0 and 1 and varies the size and time of a call. With 0.55, the 17,000 tokens at
    // 8.5 hours give 17,000 input and 3,570 output tokens, of which 1,071 are reasoning, at
    // 08:46:30. The bill is (17,000 + 4 * 3,570) * 60 = 1,876,800 micros. The time moves by at
    // most half an hour, less than any gap in the routine, so calls stay in order.
    const swing = Math.abs(Math.sin(day * 12.9898 + index * 0.2 + botOffset))
    const input = Math.round(call.tokens * (0.45 + swing))
    const output = Math.round(input * 0.21)
    return {
      id: `${bot.id}-${day}-${index}`,
      created_at: new Date(day * DAY_MS + Math.round((call.hour + swing / 2) * 3600) * 1000).toISOString(),
      session_type: call.type,
      harness: call.harness,
      ...call.model.names,
      input_tokens: input,
      output_tokens: output,
      cache_read_tokens: Math.round(input * (0.4 + swing * 0.35)),
      reasoning_tokens: call.model === DEEP ? Math.round(output * 0.3) : 0,
      billed_credit_micros: (input + output * 4) * call.model.microsPerToken,
    }
  })
}
type ModelCall = ReturnType<typeof callsOn>[number]

function matchingCalls(bot: Bot, query: URLSearchParams): ModelCall[] {
  const calls: ModelCall[] = []
  // Rounded up to the first midnight at or after the bot's creation, so no call is older than the
  // bot.
  const firstDay = Math.ceil(Date.parse(bot.createdAt) / DAY_MS)
  // An inactive bot has no calls at all, not even past ones. Today is included, and the filter
  // below drops its calls that are still to come.
  for (let day = firstDay; bot.active && day * DAY_MS < Date.now(); day += 1) calls.push(...callsOn(bot, day))
  const now = new Date().toISOString()
  // A missing parameter is replaced by the value itself and so matches; an empty one is not
  // missing and matches no call.
  const matches = (name: string, value: string) => (query.get(name) ?? value) === value
  // The times are ISO strings in UTC, so comparing text compares time. `from` is included and `to`
  // is not: `to=2031-04-01` ends with the last call of March 31.
  return calls.filter(
    (call) =>
      call.created_at <= now &&
      call.created_at >= (query.get('from') ?? '') &&
      call.created_at < (query.get('to') ?? '9999') &&
      matches('model_id', call.model_id) &&
      matches('session_type', call.session_type),
  )
}

function groups(calls: ModelCall[], keyOf: (call: ModelCall) => string) {
  const byKey = new Map<string, ModelCall[]>()
  // A Map keeps the order in which keys first came, so calls sorted by time give days sorted by
  // time.
  for (const call of calls) byKey.set(keyOf(call), [...(byKey.get(keyOf(call)) ?? []), call])
  return [...byKey]
}

const total = (calls: ModelCall[], field: Exclude<keyof DailyTokenUsage, 'day'>) =>
  calls.reduce((sum, call) => sum + call[field], 0)

/**
 * The first ten characters of the timestamp are the UTC date. A day without calls of this type
 * gets no row, rather than one with zeros.
 */
const byDay = (calls: ModelCall[], type: string): DailyTokenUsage[] =>
  groups(
    calls.filter((call) => call.session_type === type),
    (call) => call.created_at.slice(0, 10),
  ).map(([day, own]) => ({
    day,
    input_tokens: total(own, 'input_tokens'),
    output_tokens: total(own, 'output_tokens'),
    cache_read_tokens: total(own, 'cache_read_tokens'),
    reasoning_tokens: total(own, 'reasoning_tokens'),
  }))

const byModel = (calls: ModelCall[]): ModelTokenUsage[] =>
  [DEEP, SWIFT, OWN_KEY].flatMap(({ names }) => {
    const own = calls.filter((call) => call.model_id === names.model_id)
    // An empty list makes `flatMap` leave out a model that was not used.
    if (own.length === 0) return []
    return { ...names, input_tokens: total(own, 'input_tokens'), output_tokens: total(own, 'output_tokens') }
  })

export default dataPlane(
  get('/bots/{bot_id}/token-usage', ({ bot, query }) => {
    const calls = matchingCalls(bot, query)
    return {
      chat: byDay(calls, 'chat'),
      discuss: byDay(calls, 'discuss'),
      acp_agent: byDay(calls, 'acp_agent'),
      schedule: byDay(calls, 'schedule'),
      memory: byDay(calls, 'memory'),
      by_model: byModel(calls),
    }
  }),

  get('/bots/{bot_id}/token-usage/records', ({ bot, query }) => {
    // Newest first. `total` counts all matches, not just those on the page.
    const calls = matchingCalls(bot, query).toReversed()
    return { items: pageOf(calls, query, limitOf(query, 20)), total: calls.length }
  }),
)
