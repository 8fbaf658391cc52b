export interface SegmentedItem<T = unknown> {
  value: T
  /** The value as text when absent. */
  label?: string
  disabled?: boolean
}
