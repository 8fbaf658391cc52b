/** The patterns that the schedule form writes, in short sentences. */
import type { ScheduleFormState } from './cron-pattern'

export type Translate = (key: string, values: Record<string, unknown>) => string

const listed = (items: string[], locale: string) =>
  locale.startsWith('en') ? new Intl.ListFormat(locale).format(items) : items.join('、')

/** The first day of 2023 was a Sunday. */
const nameOf = (month: number, day: number, locale: string, format: Intl.DateTimeFormatOptions) =>
  new Date(Date.UTC(2023, month, day)).toLocaleDateString(locale, { ...format, timeZone: 'UTC' })

function weekdaysText(weekdays: number[], locale: string, t: Translate) {
  const weekday = locale.startsWith('zh') ? 'short' : 'long'
  // Sunday comes last, as its 0 does not.
  const days = weekdays.map((day) => day || 7).sort()
  const names = days.map((day) => nameOf(0, 1 + day, locale, { weekday }))
  const isRow = days.length > 2 && days.at(-1)! - days[0]! === days.length - 1
  return isRow
    ? t('bots.schedule.words.through', { first: names[0], last: names.at(-1) })
    : listed(names, locale)
}

export function wordsFor(state: ScheduleFormState, locale: string, t: Translate): string {
  const { mode, intervalMinutes, minute, weekdays, monthDays, month, monthDay } = state
  const say = (key: string, values: Record<string, unknown>) => t(`bots.schedule.words.${key}`, values)
  if (mode === 'minutes') return say('minutes', { count: intervalMinutes })
  if (mode === 'hourly') return say('hourly', { minute })

  const times = state.hours.map((hour) =>
    [hour, minute].map((part) => String(part).padStart(2, '0')).join(':'),
  )
  const time = listed(times, locale)
  if (mode === 'weekly' && weekdays.length < 7) {
    return say('weekly', { days: weekdaysText(weekdays, locale, t), time })
  }
  if (mode === 'monthly') {
    return say('monthly', { count: monthDays.length, days: listed(monthDays.map(String), locale), time })
  }
  if (mode === 'yearly') {
    return say('yearly', { month: nameOf(month - 1, 1, locale, { month: 'short' }), day: monthDay, time })
  }
  return say('daily', { time })
}
