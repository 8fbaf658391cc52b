import { expect, it } from 'vitest'
import {
  defaultScheduleFormState,
  describeCron,
  fromCron,
  isValidCron,
  nextRuns,
  type ScheduleFormState,
  toCron,
} from './cron-pattern'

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
  expect(fromCron(` ${advancedPattern} `)).toEqual(state({ mode: 'advanced', advancedPattern }))
})

it('writes lists in order, once each and without leading zeros', () => {
  expect(toCron(fromCron('05\t17,09,9  * * *'))).toBe('5 9,17 * * *')
})

it.each<[Partial<ScheduleFormState>, string]>([
  [{ minute: 1.5 }, 'minute must be an integer in [0, 59], got 1.5'],
  [{ hours: [] }, 'list cannot be empty'],
  [{ mode: 'weekly', hours: [9, 17] }, 'weekly mode requires a single hour'],
])('refuses to write %o', (fields, message) => {
  expect(() => toCron(state(fields))).toThrow(message)
})

it('accepts five fields and no other number', () => {
  const patterns = ['0 9 * * MON-FRI', '', '9 * * *', '0 0 9 * * *', '@daily', '61 * * * *']
  expect(patterns.filter(isValidCron)).toEqual(['0 9 * * MON-FRI'])
})

it('words a pattern in each language, and nothing that it cannot read', () => {
  expect(describeCron('0 17 * * 1', 'en')).toMatch(/17:00.*Monday/)
  expect(describeCron('0 17 * * 1', 'zh-CN')).toContain('星期一')
  expect(describeCron('0 17 * * 1', 'ja')).toContain('月曜日')
  expect(describeCron('soon', 'en')).toBeUndefined()
})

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
  const runs = nextRuns(pattern, zone, 2, new Date(`${after}Z`))
  expect(runs.map((run) => run.toISOString().slice(5, 16))).toEqual(expected)
})
