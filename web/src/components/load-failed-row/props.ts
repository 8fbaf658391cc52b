/** The props of the row and the banner for a read that failed. */
export interface LoadFailedProps {
  error?: unknown
  label?: string
  /** Shown in place of the failure's own text. */
  description?: string
  retrying?: boolean
}
