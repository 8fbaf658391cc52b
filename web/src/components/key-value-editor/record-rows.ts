/** A record while it is edited as rows of text. */
export type KeyValueRow = {
  key: string
  value: string
  /** The original value, if it was no text. */
  source?: unknown
}
type Fields = Record<string, unknown>

function textOf(value: unknown): string {
  if (value === null) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

export const recordToRows = (record: Fields): KeyValueRow[] =>
  Object.entries(record).map(([key, value = null]) =>
    typeof value === 'string' ? { key, value } : { key, value: textOf(value), source: value },
  )

/** Rows without a key are left out; of two with the same key, the later one counts. */
export const rowsToRecord = (rows: readonly KeyValueRow[]): Fields =>
  Object.fromEntries(rows.filter(({ key }) => key.trim()).map((row) => [row.key.trim(), valueOf(row)]))

/** An untouched row keeps its value, and an edited number or record stays one as long as its text allows. */
function valueOf({ value, source }: KeyValueRow): unknown {
  if (source === undefined) return value
  if (value === textOf(source)) return source
  if (source === null) return value
  try {
    const typed: unknown = JSON.parse(value)
    const isSameKind = typeof typed === typeof source && Array.isArray(typed) === Array.isArray(source)
    return isSameKind && typed !== null ? typed : value
  } catch {
    return value
  }
}
