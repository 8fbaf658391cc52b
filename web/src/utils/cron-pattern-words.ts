/** Puts patterns into words: first the days, then the times or the pace. */
import type { CronFieldCollection } from 'cron-parser'
import { joinNames } from './join-names'
import type { Translate } from './translate'

/** The most times or dates that are listed. More of them are told as a pace, if they have one. */
const MAX_ITEMS = 4
const MONTH_KEYS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

const clock = (hour: number, minute: number) =>
  [hour, minute].map((part) => String(part).padStart(2, '0')).join(':')

/** Groups consecutive numbers: 1, 3, 4, 5 are two rows. */
function rowsOf(values: number[]): number[][] {
  const rows: number[][] = []
  for (const value of values) {
    const row = rows.at(-1)
    if (row?.at(-1) === value - 1) row.push(value)
    else rows.push([value])
  }
  return rows
}

/** The distance between values that are evenly spread; undefined for others. */
function gapOf(values: number[]): number | undefined {
  const [first = 0, second = first + 1] = values
  return values.every((value, index) => value === first + index * (second - first))
    ? second - first
    : undefined
}

/** Undefined for times that follow no rule which a short sentence could tell. */
export function wordsFor(fields: CronFieldCollection, locale: string, t: Translate): string | undefined {
  const say = (key: string, values: Record<string, unknown> = {}) => t(`bots.schedule.words.${key}`, values)

  function list(values: number[], nameOf: (value: number) => string = String) {
    const items = rowsOf(values).flatMap((row) =>
      row.length > 2
        ? say('through', { first: nameOf(row[0]!), last: nameOf(row.at(-1)!) })
        : row.map((value) => nameOf(value)),
    )
    return joinNames(items, locale)
  }

  const weekday = locale.startsWith('zh') ? 'short' : 'long'
  // The first day of 2023 was a Sunday.
  const weekdayName = (day: number) =>
    new Date(Date.UTC(2023, 0, 1 + day)).toLocaleDateString(locale, { weekday, timeZone: 'UTC' })

  /** Empty for every day. */
  function daysText(): string {
    const months = list(fields.month.values, (month) => t(`bots.schedule.month.${MONTH_KEYS[month - 1]}`, {}))
    const isAnyMonth = fields.month.values.length === 12
    const inMonths = (days: string) => (isAnyMonth ? days : say('inMonths', { days, months }))

    // Sunday comes last; a pattern may call it 0, 7 or both.
    const weekdays = [...new Set(fields.dayOfWeek.values.map((day) => Number(day) || 7))].toSorted()
    const weekly = weekdays.length < 7 && inMonths(say('weekly', { days: list(weekdays, weekdayName) }))
    const monthDays = fields.dayOfMonth.values
    if (monthDays.length === 31) return weekly || (isAnyMonth ? '' : inMonths(say('daily')))

    const dates = monthDays.filter((day) => typeof day === 'number')
    const gap = gapOf(dates) ?? 1
    const key = isAnyMonth ? 'monthly' : fields.month.values.length === 1 ? 'yearly' : 'yearlyInMonths'
    const dated =
      dates.length > MAX_ITEMS && gap > 1
        ? inMonths(say('everyFewDays', { gap, first: dates[0] }))
        : dates.length > 0 && say(key, { count: dates.length, days: list(dates), months })
    const last = dates.length < monthDays.length && inMonths(say('lastDay'))
    return [dated, last, weekly]
      .filter((days) => days !== false)
      .reduce((first, second) => say('both', { first, second }))
  }

  const days = daysText()
  const hours: number[] = fields.hour.values
  const minutes: number[] = fields.minute.values
  const times = hours.flatMap((hour) => minutes.map((minute) => clock(hour, minute)))

  function paceText(): string | undefined {
    const [minute = 0] = minutes
    const isAllDay = hours.length === 24
    const isOnce = minutes.length === 1
    if (isAllDay && isOnce) return say('hourly', { count: 1, minutes: minute })

    const hourGap = gapOf(hours)
    const minuteGap = gapOf(minutes)
    const fillsHour = !isOnce && minute === 0 && minuteGap && minutes.at(-1)! + minuteGap >= 60
    if (isAllDay && !fillsHour) return say('hourly', { count: minutes.length, minutes: list(minutes) })
    if (!hourGap || !(isOnce || (fillsHour && hourGap === 1))) return undefined

    const pace = isOnce ? say('hours', { count: hourGap }) : say('minutes', { count: minuteGap })
    const fillsDay = minute === 0 && hours[0] === 0 && hours.at(-1)! + hourGap >= 24
    return fillsDay ? pace : say('between', { pace, first: times[0], last: times.at(-1) })
  }

  const pace = times.length > MAX_ITEMS ? paceText() : undefined
  if (!pace && times.length > MAX_ITEMS && minutes.length > 1) return undefined
  const text = !pace
    ? say('at', { days: days || say('daily'), time: joinNames(times, locale) })
    : days
      ? say('during', { days, pace })
      : pace
  return locale.startsWith('zh') ? spaced(text) : text.charAt(0).toUpperCase() + text.slice(1)
}

/** Sets numbers off with a blank, as is usual in Chinese. */
const spaced = (text: string) => text.replace(/(?<=\p{Script=Han})(?=\d)|(?<=\d)(?=\p{Script=Han})/gu, ' ')
