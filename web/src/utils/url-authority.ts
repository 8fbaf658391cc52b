/** Checks an address as it was typed: parsing drops a default port and takes "010" for an octal number. */
const SPECIAL_USE_ENDINGS = [
  '.localhost',
  '.local',
  '.internal',
  '.test',
  '.invalid',
  '.example',
  '.home.arpa',
]

export const rawAuthority = (raw: string) =>
  raw
    .trim()
    .replace(/^[a-z][a-z\d+.-]*:\/\//i, '')
    .replace(/[/?#].*/s, '')

const hostAndPort = (raw: string) => rawAuthority(raw).replace(/.*@/s, '')

export function rawHost(raw: string): string {
  const host = hostAndPort(raw).toLowerCase()
  if (host.startsWith('[')) return host.slice(1).replace(/\](:\d*)?$/, '')
  return host.replace(/:.*/s, '').trim().replace(/\.+$/, '')
}

export function hasExplicitPort(raw: string): boolean {
  const host = hostAndPort(raw)
  return (host.startsWith('[') ? /\]:\d+$/ : /:\d+$/).test(host)
}

/** Only the form is checked: a part may be above 255. */
export const isIPv4Literal = (host: string) => /^\d{1,3}(\.\d{1,3}){3}$/.test(host)

export function hasAmbiguousIPv4Host(raw: string): boolean {
  const host = rawHost(raw)
  return isIPv4Literal(host) && host.split('.').some((part) => /^0\d/.test(part))
}

/** Expects a name in lower case. */
export const isSpecialUseDNSName = (host: string) =>
  host === 'localhost' || SPECIAL_USE_ENDINGS.some((ending) => host.endsWith(ending))
