import { trimmedText } from './records'

/**
 * The text of a failure that the server has recorded. Its code is translated, its detail is not; a newer server may
 * know codes that the catalogs don't. For those, `translate` may answer the key or nothing.
 */
export function recordedErrorText(code: string, detail: unknown, translate: (key: string) => string): string {
  if (!code) return trimmedText(detail)
  const key = `errors.${code}`
  const text = translate(key)
  return (text !== key && text) || trimmedText(detail) || translate('errors.internal')
}
