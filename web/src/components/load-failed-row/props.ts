/** What the row and the banner are told about a read that failed. */
export interface LoadFailedProps {
  error?: unknown
  label?: string
  /** Said in place of the failure's own text. */
  description?: string
  retrying?: boolean
}
