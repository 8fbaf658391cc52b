/** The page's origin in the packaged application. */
export const APP_SCHEME = 'tavro-app'
export const APP_ORIGIN = 'tavro-app://app'

/** Scheme and host of an address, also for schemes whose standard origin is opaque. Empty when it doesn't parse. */
export function originOf(raw: string): string {
  const url = parseUrl(raw)
  if (!url) return ''
  return url.host ? `${url.protocol}//${url.host}` : url.origin
}

export function parseUrl(raw: unknown): URL | undefined {
  if (typeof raw !== 'string') return undefined
  try {
    return new URL(raw)
  } catch {
    return undefined
  }
}
