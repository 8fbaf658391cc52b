/** Writes times in the language of the page, and always in the time zone of this device. */
import { useNow } from '@vueuse/core'
import { computed } from 'vue'

export type DateInput = Date | string | null | undefined

export type DateTextOptions = {
  /** The language of the page. */
  locale?: string
  /** The text for a missing time, and for an unreadable one unless `invalidFallback` says otherwise. */
  fallback?: string
  invalidFallback?: string
}

type Format = Intl.DateTimeFormatOptions

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

const DATE_TIME: Format = {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: 'numeric',
  second: 'numeric',
}
const DATE: Format = { year: 'numeric', month: 'numeric', day: 'numeric' }
const MONTH_DAY: Format = { month: 'short', day: 'numeric' }
/** Five past midnight is 12:05 AM, but 午前0:05 in Japanese. `hour12` alone leaves that to the engine's version. */
const clock12 = (locale = ''): Format => ({
  hour: 'numeric',
  minute: '2-digit',
  hourCycle: locale.startsWith('ja') ? 'h11' : 'h12',
})
// With `hour12: false`, some languages write midnight as 24:00.
const CLOCK_24: Format = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }

export const formatDateTime = (value: DateInput, options: DateTextOptions = {}) =>
  textOf(value, options, (date) => localText(date, options, DATE_TIME))

export const formatDate = (value: DateInput, options: DateTextOptions = {}) =>
  textOf(value, options, (date) => localText(date, options, DATE))

export const formatDateTimeMedium = (value: DateInput, options: DateTextOptions = {}) =>
  textOf(value, options, (date) => localText(date, options, { dateStyle: 'medium', timeStyle: 'short' }))

export const formatDateTimeShort = (value: DateInput, options: DateTextOptions = {}) =>
  textOf(value, options, (date) => localText(date, options, { ...MONTH_DAY, ...clock12(options.locale) }))

/** 2024-03-05 07:08:09, in every language. */
export const formatDateTimeSeconds = (value: DateInput, options: DateTextOptions = {}) =>
  textOf(value, options, (date) => {
    const day = [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())]
    const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits)
    return `${day.join('-')} ${time.join(':')}`
  })

/** "Today" or "Yesterday" and the time, else the day and the time. */
export function formatCalendarTime(value: DateInput, options: DateTextOptions & { hour12?: boolean } = {}) {
  return textOf(value, options, (date) => {
    const clock = options.hour12 === false ? CLOCK_24 : clock12(options.locale)
    const word = recentDayWord(date, options)
    if (word) return `${word} ${localText(date, options, clock)}`
    return localText(date, options, { ...dayFormatOf(date), ...clock })
  })
}

/** "Today" or "Yesterday", else the day. */
export const formatCalendarDay = (value: DateInput, options: DateTextOptions = {}) =>
  textOf(
    value,
    options,
    (date) => recentDayWord(date, options) || localText(date, options, dayFormatOf(date)),
  )

const dayFormatOf = (date: Date): Format =>
  date.getFullYear() === new Date().getFullYear() ? MONTH_DAY : { ...MONTH_DAY, year: 'numeric' }

/** A text that depends on the present, as "3 minutes ago" does, reads this clock, so that it is drawn again in time. */
const now = useNow({ interval: 30 * SECOND })
/** Writes such texts anew. Call it when one joins others, or the later time could read as the older one. */
export const rewriteTimes = () => void (now.value = new Date())
const today = computed(() => midnightOf(now.value))

/** "Today" or "Yesterday"; empty for any other day. */
function recentDayWord(date: Date, { locale }: DateTextOptions) {
  void today.value
  const days = Math.round((midnightOf(date) - midnightOf(new Date())) / DAY)
  if (days !== 0 && days !== -1) return ''
  const [first = '', ...rest] = relativeText(days, 'day', locale)
  return first.toLocaleUpperCase(locale || undefined) + rest.join('')
}

/** Two times of one day, or else the two days. */
export const formatTimeRange = (from: DateInput, to: DateInput, options: DateTextOptions = {}) =>
  textOf(from, options, (start) =>
    textOf(to, options, (end) => {
      const endText = (date: Date) =>
        midnightOf(start) === midnightOf(end)
          ? localText(date, options, { hour: 'numeric', minute: '2-digit' })
          : recentDayWord(date, options) || localText(date, options, MONTH_DAY)
      return `${endText(start)} ~ ${endText(end)}`
    }),
  )

/** "3 minutes ago" or "in 2 days"; from a week on, the date. */
export function formatRelativeTime(value: DateInput, options: DateTextOptions = {}) {
  void now.value
  return textOf(value, options, (date) => {
    const difference = date.getTime() - Date.now()
    const size = Math.abs(difference)
    if (size >= 7 * DAY) return localText(date, options, DATE)
    const [unit, length] =
      size < MINUTE
        ? (['second', SECOND] as const)
        : size < HOUR
          ? (['minute', MINUTE] as const)
          : size < DAY
            ? (['hour', HOUR] as const)
            : (['day', DAY] as const)
    return relativeText(Math.round(difference / length), unit, options.locale)
  })
}

function textOf(value: DateInput, options: DateTextOptions, format: (date: Date) => string): string {
  const { fallback = '', invalidFallback = options.fallback } = options
  if (!value) return fallback
  const date = value instanceof Date ? value : new Date(value)
  if (Number.isNaN(date.getTime())) return invalidFallback ?? String(value)
  // The server writes "never" as a date in year 1.
  return date.getUTCFullYear() <= 1 ? fallback : format(date)
}

const twoDigits = (value: number) => String(value).padStart(2, '0')
const midnightOf = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime()

const localText = (date: Date, { locale }: DateTextOptions, format: Format) =>
  formatterOf(
    [locale, JSON.stringify(format), zoneOf(date)].join(' '),
    () => new Intl.DateTimeFormat(locale || undefined, format),
  ).format(date)

const relativeText = (count: number, unit: Intl.RelativeTimeFormatUnit, locale?: string) =>
  formatterOf(
    `${locale} relative`,
    () => new Intl.RelativeTimeFormat(locale || undefined, { numeric: 'auto' }),
  ).format(count, unit)

/** Identifies this computer's time zone cheaply. A formatter stays in its first zone, but computers travel. */
const zoneOf = (date: Date) =>
  [date, ...[0, 6].map((month) => new Date(date.getFullYear(), month))].map((day) => day.getTimezoneOffset())

/** Keeps formatters: making one takes far longer than using it, and a long chat shows a thousand times. */
const formatters = new Map<string, unknown>()
function formatterOf<Formatter>(key: string, create: () => Formatter): Formatter {
  const formatter = (formatters.get(key) as Formatter | undefined) ?? create()
  formatters.set(key, formatter)
  return formatter
}
