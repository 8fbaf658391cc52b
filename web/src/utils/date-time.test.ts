/*
 * Runs the date formatters against a frozen clock and a chosen time zone. Rules shared by all
 * formats of one time are applied to each of them through the module's exports; the later groups
 * check wording, calendar days and relative times. Each test starts at noon UTC on 11 June 2026,
 * and expected words such as "Today" are relative to that.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import * as dateTime from './date-time'

const { formatCalendarTime, formatDate, formatDateTimeSeconds, formatDateTimeShort, formatRelativeTime } =
  dateTime
/**
 * Takes out the exports that don't accept one value and options. Whatever remains is tested as a
 * format, so a new export of another shape has to be taken out here too.
 */
const { formatTimeRange: _takesTwoTimes, rewriteTimes: _takesNone, ...formatsOfOneTime } = dateTime
const formats = Object.entries(formatsOfOneTime)

const home = process.env.TZ
const inZone = (zone: string, now: string) => {
  process.env.TZ = zone
  vi.setSystemTime(now)
}
/** The formatters separate a time from AM and PM with a narrow blank. */
const plain = (text: string) => text.replace(/\s/g, ' ')

beforeEach(() => {
  vi.useFakeTimers()
  inZone('UTC', '2026-06-11T12:00:00Z')
})
afterEach(() => {
  vi.useRealTimers()
  // Assigning undefined to an environment variable would store the text "undefined", so a zone
  // that was unset has to be deleted.
  if (home === undefined) delete process.env.TZ
  else process.env.TZ = home
})

describe.each(formats)('%s', (_, format) => {
  // Year 1 counts as missing, not as unreadable, so `invalidFallback` must not appear for it.
  it.each([undefined, null, '', '0001-01-01T00:00:00Z'])('takes %s as no time at all', (value) => {
    expect(format(value)).toBe('')
    expect(format(value, { fallback: '-', invalidFallback: '?' })).toBe('-')
  })

  it('shows what it cannot read, unless told otherwise', () => {
    const shown = [{}, { fallback: '-' }, { fallback: '-', invalidFallback: '?' }]
    // Without `invalidFallback` an unreadable value takes `fallback`, and without either it is
    // shown as it came.
    expect(shown.map((options) => format('soon', options))).toEqual(['soon', '-', '?'])
    expect(format(new Date(Number.NaN))).toBe('Invalid Date')
  })
})

it.each([
  ['en', 'Jun 9, 12:05 AM'],
  ['zh', '6月9日 上午12:05'],
  ['ja', '6月9日 午前0:05'],
])('writes short dates in %s', (locale, text) => {
  expect(plain(formatDateTimeShort('2026-06-09T00:05:00Z', { locale }))).toBe(text)
})

// 20:08:09 UTC is 01:53:09 on the next day in Kathmandu, 5:45 ahead. The same date is written
// before and after the move because formatters are cached: one kept from UTC would still say 3/5.
it('shows the time of this device, and follows it to another zone', () => {
  const value = '2024-03-05T20:08:09Z'
  expect(formatDate(value, { locale: 'en' })).toBe('3/5/2024')
  inZone('Asia/Kathmandu', '2026-06-11T12:00:00Z')
  expect(formatDateTimeSeconds(value)).toBe('2024-03-06 01:53:09')
  expect(formatDate(value, { locale: 'en' })).toBe('3/6/2024')
})

describe('formatCalendarTime', () => {
  it.each([
    ['2026-06-11T22:11:00Z', { locale: 'en' }, 'Today 10:11 PM'],
    ['2026-06-11T00:05:00Z', { locale: 'en', hour12: false }, 'Today 00:05'],
    ['2026-06-10T23:59:00Z', { locale: 'en' }, 'Yesterday 11:59 PM'],
    ['2026-06-10T09:00:00Z', { locale: 'zh' }, '昨天 上午9:00'],
    ['2026-06-11T09:00:00Z', { locale: 'ja', hour12: false }, '今日 09:00'],
    ['2026-06-12T09:00:00Z', { locale: 'en' }, 'Jun 12, 9:00 AM'],
    ['2026-06-09T09:00:00Z', { locale: 'en' }, 'Jun 9, 9:00 AM'],
    ['2025-06-09T09:00:00Z', { locale: 'en' }, 'Jun 9, 2025, 9:00 AM'],
  ])('reads %s in %o as %s', (value, options, text) => {
    expect(plain(formatCalendarTime(value, options))).toBe(text)
  })

  // Yesterday is found by rounding the distance between two local midnights to whole days: 23 / 24
  // and 25 / 24 both round to 1. Counting 24 hours back from now would miss some of these.
  it.each([
    // Days of 23, 25 and 23.5 hours lie between.
    ['America/New_York', '2026-03-09T04:30:00Z', '2026-03-08T05:30:00Z'],
    ['Europe/Berlin', '2026-10-25T23:30:00Z', '2026-10-24T22:30:00Z'],
    ['Australia/Lord_Howe', '2026-10-04T13:30:00Z', '2026-10-03T14:00:00Z'],
    // Midnight itself is left out here.
    ['Africa/Cairo', '2026-04-24T10:00:00Z', '2026-04-23T10:00:00Z'],
  ])('knows yesterday when the clocks change in %s', (zone, now, value) => {
    inZone(zone, now)
    expect(formatCalendarTime(value, { locale: 'en' })).toMatch(/^Yesterday /)
  })
})

describe('formatRelativeTime', () => {
  const SECOND = 1000
  const DAY = 86_400 * SECOND
  // The unit is chosen before rounding, so 59.6 seconds read as 60 seconds, not as 1 minute.
  // Halves round upwards: -1.5 becomes -1, but 1.5 becomes 2. At exactly seven days the date takes
  // over.
  it.each([
    [0, 'en', 'now'],
    [-59.6 * SECOND, 'en', '60 seconds ago'],
    [-90 * SECOND, 'en', '1 minute ago'],
    [90 * SECOND, 'en', 'in 2 minutes'],
    [-3599 * SECOND, 'en', '60 minutes ago'],
    [-DAY, 'en', 'yesterday'],
    [-6.9 * DAY, 'en', '7 days ago'],
    [-7 * DAY, 'en', '6/4/2026'],
    [-3 * 3600 * SECOND, 'zh', '3小时前'],
    [2 * DAY, 'ja', '明後日'],
  ])('reads %i ms from now in %s as %s', (difference, locale, text) => {
    // The frozen clock makes the difference exact, since the formatter reads the present again.
    expect(formatRelativeTime(new Date(Date.now() + difference), { locale })).toBe(text)
  })
})
