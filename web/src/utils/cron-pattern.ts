/** Five-field cron patterns: to and from the schedule form, in words, and as the instants at which they fire. */
import { CronExpressionParser } from 'cron-parser'
import { wordsFor } from './cron-pattern-words'
import type { Translate } from './translate'

export type ScheduleMode = 'minutes' | 'hourly' | 'daily' | 'weekly' | 'monthly' | 'yearly' | 'advanced'

/** A mode reads only its own fields. The others keep their values for when their mode is chosen again. */
export interface ScheduleFormState {
  mode: ScheduleMode
  intervalMinutes: number
  minute: number
  /** Only the daily mode can have several. */
  hours: number[]
  /** Sunday is 0. */
  weekdays: number[]
  monthDays: number[]
  month: number
  monthDay: number
  advancedPattern: string
}

/** At the index that is cron's number of the day. */
export const WEEKDAY_KEYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'] as const

const BOUNDS = {
  intervalMinutes: [1, 59],
  minute: [0, 59],
  hour: [0, 23],
  weekday: [0, 6],
  month: [1, 12],
  monthDay: [1, 31],
} as const
type Unit = keyof typeof BOUNDS

const FIELD_COUNT = 5
const HOUR_MS = 3_600_000

export const defaultScheduleFormState = (): ScheduleFormState => ({
  mode: 'daily',
  intervalMinutes: 30,
  minute: 0,
  hours: [9],
  weekdays: [1, 2, 3, 4, 5],
  monthDays: [1],
  month: 1,
  monthDay: 1,
  advancedPattern: '',
})

const fits = (unit: Unit, value: number) =>
  Number.isInteger(value) && value >= BOUNDS[unit][0] && value <= BOUNDS[unit][1]

const ascending = (values: number[]) => [...new Set(values)].sort((a, b) => a - b)

function writeField(unit: Unit, ...values: number[]): string {
  for (const value of values) {
    if (fits(unit, value)) continue
    throw new Error(`${unit} must be an integer in [${BOUNDS[unit].join(', ')}], got ${value}`)
  }
  if (values.length === 0) throw new Error('list cannot be empty')
  return ascending(values).join(',')
}

/** Throws for a state that the form's controls can't produce. */
export function toCron(state: ScheduleFormState): string {
  const { mode, hours } = state
  if (mode === 'advanced') return state.advancedPattern.trim()
  if (mode === 'minutes') return `*/${writeField('intervalMinutes', state.intervalMinutes)} * * * *`
  const minute = writeField('minute', state.minute)
  if (mode === 'hourly') return `${minute} * * * *`
  if (mode !== 'daily' && hours.length !== 1) throw new Error(`${mode} mode requires a single hour`)
  const time = `${minute} ${writeField('hour', ...hours)}`
  if (mode === 'daily') return `${time} * * *`
  if (mode === 'weekly') return `${time} * * ${writeField('weekday', ...state.weekdays)}`
  if (mode === 'monthly') return `${time} ${writeField('monthDay', ...state.monthDays)} * *`
  const month = writeField('month', state.month)
  return `${time} ${writeField('monthDay', state.monthDay)} ${month} *`
}

function readList(unit: Unit, field: string): number[] | undefined {
  if (!/^\d+(,\d+)*$/.test(field)) return undefined
  const values = ascending(field.split(',').map(Number))
  return values.every((value) => fits(unit, value)) ? values : undefined
}

const readNumber = (unit: Unit, field: string) =>
  field.includes(',') ? undefined : readList(unit, field)?.[0]

const fieldsOf = (pattern: string) => pattern.trim().split(/\s+/)
const areAny = (...fields: string[]) => fields.every((field) => field === '*')

function readShape(fields: string[]): Partial<ScheduleFormState> | undefined {
  if (fields.length !== FIELD_COUNT) return undefined
  const [minuteField = '', hourField = '', dayField = '', monthField = '', weekdayField = ''] = fields
  const isEveryDay = areAny(dayField, monthField, weekdayField)
  const isEveryHour = isEveryDay && areAny(hourField)

  const intervalMinutes = minuteField.startsWith('*/') && readNumber('intervalMinutes', minuteField.slice(2))
  if (intervalMinutes && isEveryHour) return { mode: 'minutes', intervalMinutes }

  const minute = readNumber('minute', minuteField)
  if (minute === undefined) return undefined
  if (isEveryHour) return { mode: 'hourly', minute }

  const hours = readList('hour', hourField)
  if (!hours) return undefined
  if (isEveryDay) return { mode: 'daily', minute, hours }
  if (hourField.includes(',')) return undefined

  const weekdays = readList('weekday', weekdayField)
  if (weekdays && areAny(dayField, monthField)) return { mode: 'weekly', minute, hours, weekdays }

  const monthDays = readList('monthDay', dayField)
  if (monthDays && areAny(monthField, weekdayField)) return { mode: 'monthly', minute, hours, monthDays }

  const monthDay = readNumber('monthDay', dayField)
  const month = readNumber('month', monthField)
  return monthDay && month && areAny(weekdayField)
    ? { mode: 'yearly', minute, hours, month, monthDay }
    : undefined
}

/** A pattern that no mode can write stays as text, in the advanced mode. */
export const fromCron = (pattern: string): ScheduleFormState => ({
  ...defaultScheduleFormState(),
  ...(readShape(fieldsOf(pattern)) ?? { mode: 'advanced', advancedPattern: pattern.trim() }),
})

/** Marks that the parser takes, but that no sentence tells: the n-th weekday, the last one, a time by chance. */
const IS_SPECIAL = /#|L\S*\s*$|(?<![A-Z])H/i

/** Undefined for a pattern that can't be read or told in a sentence: callers then show the pattern itself. */
export function describeCron(pattern: string, locale: string, t: Translate): string | undefined {
  if (IS_SPECIAL.test(pattern)) return undefined
  try {
    return wordsFor(parse(pattern).fields, locale, t)
  } catch {
    return undefined
  }
}

function parse(pattern: string, options?: { tz?: string; currentDate: Date }) {
  // The parser would fill in missing fields and read a sixth as seconds; the server does neither.
  if (fieldsOf(pattern).length !== FIELD_COUNT) throw new Error('a pattern has five fields')
  return CronExpressionParser.parse(pattern.trim(), options)
}

export function isValidCron(pattern: string): boolean {
  try {
    parse(pattern)
    return true
  } catch {
    return false
  }
}

/** The next times at which a pattern fires; none for an invalid one. Without a zone, this computer's counts. */
export function nextRuns(
  pattern: string,
  timezone: string | undefined,
  count: number,
  after = new Date(),
): Date[] {
  try {
    // Start an hour earlier: in the hour that repeats when clocks go back, the parser would name a run twice.
    const currentDate = new Date(after.getTime() - HOUR_MS)
    const occurrences = parse(pattern, { tz: timezone?.trim() || undefined, currentDate })
    const runs: Date[] = []
    while (runs.length < count) {
      const run = occurrences.next().toDate()
      if (run > after) runs.push(run)
    }
    return runs
  } catch {
    return []
  }
}
