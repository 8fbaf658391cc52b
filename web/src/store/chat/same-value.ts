/**
 * Compares JSON values by content, recursing through arrays and objects and ignoring key order.
 */
const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null

/** Whether two JSON values are equal. */
export function isSameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true
  // Without the array check, `[]` and `{}` would be equal, having no keys.
  if (!isObject(a) || !isObject(b) || Array.isArray(a) !== Array.isArray(b)) return false
  const fields = Object.keys(a)
  return (
    fields.length === Object.keys(b).length &&
    fields.every((field) => Object.hasOwn(b, field) && isSameValue(a[field], b[field]))
  )
}
