import { trimmedText } from './records'

/**
 * The text of a failure that the server has recorded. Its code is translated, its detail is not. For a newer server's
 * code, which the catalogs don't know, `translate` may return the key or an empty text.
 */
export function recordedErrorText(code: string, detail: unknown, translate: (key: string) => string): string {
  if (!code) return trimmedText(detail)
  const key = `errors.${code}`
  const text = translate(key)
  return (text !== key && text) || trimmedText(detail) || translate('errors.internal')
}
