/*
 * Follows a cron pattern through each of its uses: into the form's state and back, through
 * validation, into sentences in three languages, and to the instants at which it fires. The form
 * cases compare whole states built on the defaults, so a field that a mode doesn't read must keep
 * its default. The wording cases switch the global locale as they go, while the firing cases pass
 * a fixed moment and zone and so don't depend on the clock.
 */
import { expect, it } from 'vitest'
import { i18n, prepareLocale } from '@/i18n'
import {
  defaultScheduleFormState,
  describeCron,
  fromCron,
  isValidCron,
  nextRuns,
  type ScheduleFormState,
  toCron,
} from './cron-pattern'

/**
 * Fills in the defaults, daily at 09:00, so a case names only what differs. That is why `0 9 * *
 * *` needs no fields at all.
 */
const state = (fields: Partial<ScheduleFormState>) => ({ ...defaultScheduleFormState(), ...fields })

it.each<[string, Partial<ScheduleFormState>]>([
  ['0 9 * * *', {}],
  ['*/5 * * * *', { mode: 'minutes', intervalMinutes: 5 }],
  ['0 * * * *', { mode: 'hourly' }],
  ['30 0,17 * * *', { minute: 30, hours: [0, 17] }],
  ['5 0 * * 0,6', { mode: 'weekly', minute: 5, hours: [0], weekdays: [0, 6] }],
  ['0 9 2,31 * *', { mode: 'monthly', monthDays: [2, 31] }],
  ['0 9 24 12 *', { mode: 'yearly', month: 12, monthDay: 24 }],
])('reads and writes %s', (pattern, fields) => {
  expect(fromCron(pattern)).toEqual(state(fields))
  expect(toCron(state(fields))).toBe(pattern)
})

it.each([
  '',
  '*/0 * * * *',
  '*/60 * * * *',
  '*/5 9 * * *',
  '0 9,17 * * 1',
  '0 9 * * 1-5',
  '0 9 * * 7',
  '0 9 1,2 3 *',
  '0 9 1 * 1',
  '0 9, * * *',
  '0 0 9 * * *',
  '@daily',
])('keeps "%s" as text', (advancedPattern) => {
  // The added blanks must be gone from the stored text, and all other fields must be the defaults.
  expect(fromCron(` ${advancedPattern} `)).toEqual(state({ mode: 'advanced', advancedPattern }))
})

it('writes lists in order, once each and without leading zeros', () => {
  // Fields are split at any run of blanks or tabs. `17,09,9` becomes 17, 9, 9 as numbers, then 9,
  // 17 once duplicates are dropped and the rest sorted.
  expect(toCron(fromCron('05\t17,09,9  * * *'))).toBe('5 9,17 * * *')
})

// The empty list is tried in the default daily mode, the one that skips the single-hour check, so
// the error comes from writing the hour field. The weekly case fails before any hour is written.
it.each<[Partial<ScheduleFormState>, string]>([
  [{ minute: 1.5 }, 'minute must be an integer in [0, 59], got 1.5'],
  [{ hours: [] }, 'list cannot be empty'],
  [{ mode: 'weekly', hours: [9, 17] }, 'weekly mode requires a single hour'],
])('refuses to write %o', (fields, message) => {
  expect(() => toCron(state(fields))).toThrow(message)
})

// The field count is checked before the parser runs, because the parser alone would fill in or
// reinterpret fields. `61 * * * *` passes the count and is refused by the parser for its range.
it('accepts five fields and no other number', () => {
  const patterns = ['0 9 * * MON-FRI', '', '9 * * *', '0 0 9 * * *', '@daily', '61 * * * *']
  expect(patterns.filter(isValidCron)).toEqual(['0 9 * * MON-FRI'])
})

const describe = (pattern: string, locale: string) => describeCron(pattern, locale, i18n.global.t)

it.each([
  ['*/1 * * * *', 'Every minute', '每 1 分钟', '1分ごと'],
  ['*/5 * * * *', 'Every 5 minutes', '每 5 分钟', '5分ごと'],
  ['15 * * * *', 'Every hour at minute 15', '每小时第 15 分钟', '毎時15分'],
  ['0,20 * * * *', 'Every hour at minutes 0 and 20', '每小时第 0、20 分钟', '毎時0、20分'],
  ['0 */2 * * *', 'Every 2 hours', '每 2 小时', '2時間ごと'],
  ['30 7 * * *', 'Every day at 07:30', '每天 07:30', '毎日 07:30'],
  ['0 9,17 * * 1', 'Every Monday at 09:00 and 17:00', '每周一 09:00、17:00', '毎週月曜日 09:00、17:00'],
  ['0 9 * * 0,1', 'Every Monday and Sunday at 09:00', '每周一、周日 09:00', '毎週月曜日、日曜日 09:00'],
  [
    '0 9 * * MON,3-5',
    'Every Monday and Wednesday to Friday at 09:00',
    '每周一、周三至周五 09:00',
    '毎週月曜日、水曜日〜金曜日 09:00',
  ],
  ['0 9 * * 0-7', 'Every day at 09:00', '每天 09:00', '毎日 09:00'],
  [
    '*/15 9-17 * * 7',
    'Every Sunday, every 15 minutes from 09:00 to 17:45',
    '每周日 09:00 至 17:45 每 15 分钟',
    '毎週日曜日 09:00〜17:45 15分ごと',
  ],
  ['0 8 1-3 * *', 'Every month on days 1 to 3 at 08:00', '每月 1 至 3 日 08:00', '毎月1〜3日 08:00'],
  ['0 8 1,15 * *', 'Every month on days 1 and 15 at 08:00', '每月 1、15 日 08:00', '毎月1、15日 08:00'],
  ['0 8 L * *', 'Every month on the last day at 08:00', '每月最后一天 08:00', '毎月末日 08:00'],
  [
    '0 8 */2 * *',
    'Every month, every 2 days from day 1 at 08:00',
    '每月 1 日起每 2 天 08:00',
    '毎月1日から2日ごと 08:00',
  ],
  [
    '0 8 15 * 1',
    'Every month on day 15 and every Monday at 08:00',
    '每月 15 日和每周一 08:00',
    '毎月15日と毎週月曜日 08:00',
  ],
  ['0 9 29 2 *', 'Every year on February 29 at 09:00', '每年 2 月 29 日 09:00', '毎年2月29日 09:00'],
  [
    '0 9 1 1,7 *',
    'Every year on day 1 of January and July at 09:00',
    '每年 1 月、7 月的 1 日 09:00',
    '毎年1月、7月の1日 09:00',
  ],
  ['0 9 * 12 *', 'Every day in December at 09:00', '12 月的每天 09:00', '12月の毎日 09:00'],
])('words %s in each language', async (pattern, ...expected) => {
  const words = []
  for (const locale of ['en', 'zh', 'ja'] as const) {
    await prepareLocale(locale)
    // The sentences come from the global locale, the names and the joining of lists from the
    // argument. Both have to agree, or one text would mix two languages.
    i18n.global.locale.value = locale
    words.push(describe(pattern, locale))
  }
  expect(words).toEqual(expected)
})

it('words nothing that it can not read or tell in a sentence', () => {
  const patterns = [
    'soon',
    '',
    '0 9 * *',
    '0 9 31 2 *',
    '0 9 * * 1#2',
    '0 9 * * 5L',
    '0 9 * * L',
    'H 9 * * *',
    '*/5 1,2,5 * * *',
  ]
  expect(patterns.filter((pattern) => describe(pattern, 'en'))).toEqual([])
})

// Moments and results are in UTC. Berlin's 09:00 moves from 08:00 to 07:00 UTC in spring, and the
// skipped 02:30 runs at 03:30 local time, which is 01:30 UTC. In autumn 02:30 first comes at 00:30
// UTC, before the given moment, so its repeat at 01:30 must not be reported.
it.each([
  [
    'as the clocks go forward',
    '0 9 * * *',
    'Europe/Berlin',
    '2026-03-28T07:59',
    ['03-28T08:00', '03-29T07:00'],
  ],
  ['as they go back', '0 9 * * *', 'America/New_York', '2026-10-31T12:00', ['10-31T13:00', '11-01T14:00']],
  [
    'in an hour that is skipped',
    '30 2 * * *',
    'Europe/Berlin',
    '2026-03-28T12:00',
    ['03-29T01:30', '03-30T00:30'],
  ],
  [
    'once in a repeated hour',
    '30 2 * * *',
    'Europe/Berlin',
    '2026-10-25T01:10',
    ['10-26T01:30', '10-27T01:30'],
  ],
  [
    'after, not at, the moment',
    '0 * * * *',
    'Asia/Kolkata',
    '2026-05-01T00:30',
    ['05-01T01:30', '05-01T02:30'],
  ],
  ['never in an unknown zone', '0 9 * * *', 'Mars/Olympus', '2026-05-01T00:00', []],
])('runs %s', (_when, pattern, zone, after, expected) => {
  // The slice keeps month, day, hour and minute, as in `03-28T08:00`.
  const runs = nextRuns(pattern, zone, 2, new Date(`${after}Z`))
  expect(runs.map((run) => run.toISOString().slice(5, 16))).toEqual(expected)
})
