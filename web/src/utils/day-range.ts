import type { CalendarDate, DateValue } from '@internationalized/date'

/** A range that includes both days. The end is missing while it is being picked. */
export type DayRange = { start: DateValue | undefined; end: DateValue | undefined }

export const lastDays = (count: number, today: CalendarDate): DayRange => ({
  start: today.subtract({ days: count - 1 }),
  end: today,
})
