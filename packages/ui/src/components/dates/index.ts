export { default as DateRangePicker } from './DateRangePicker.vue'
export { default as RangeCalendar } from './RangeCalendar.vue'
export { default as TimeInput } from './TimeInput.vue'
export type { DateRangePreset } from './preset'
