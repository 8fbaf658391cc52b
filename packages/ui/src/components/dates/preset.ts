import type { DateRange } from 'reka-ui'

export interface DateRangePreset {
  label: string
  range: DateRange
}
