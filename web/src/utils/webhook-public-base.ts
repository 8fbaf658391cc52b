/** Whether an address is an HTTPS origin that a messaging platform can reach from the internet. */
import { hasAmbiguousIPv4Host, hasExplicitPort, isIPv4Literal, isSpecialUseDNSName } from './url-authority'

/** First address and prefix length of the private, local, documentation and multicast ranges. */
const UNREACHABLE_RANGES = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3],
] as const

const partsOf = (address: string) => address.split('.').map(Number)
const networkOf = (address: string, prefixLength: number) =>
  partsOf(address).reduce((sum, part) => sum * 256 + part) >>> (32 - prefixLength)

export function isPublicIPv4(host: string): boolean {
  if (!isIPv4Literal(host) || partsOf(host).some((part) => part > 255)) return false
  return UNREACHABLE_RANGES.every(([first, length]) => networkOf(host, length) !== networkOf(first, length))
}

/** Empty for a host that is refused. */
export function canonicalPublicWebhookHost(hostname: string): string {
  const host = hostname
    .trim()
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
    .replace(/\.+$/, '')
  if (isIPv4Literal(host)) return isPublicIPv4(host) ? host : ''
  const labels = host.split('.')
  const isName = labels.length > 1 && labels.every(Boolean) && !host.includes(':')
  return isName && !isSpecialUseDNSName(host) ? host : ''
}

/** "https://" and the host; empty for an address that is refused. */
export function normalizePublicWebhookBase(raw: string): string {
  if (hasAmbiguousIPv4Host(raw) || hasExplicitPort(raw) || !URL.canParse(raw)) return ''
  const { protocol, username, password, hostname, port, pathname, search, hash } = new URL(raw)
  if (protocol !== 'https:' || pathname !== '/' || username || password || port || search || hash) return ''
  const host = canonicalPublicWebhookHost(hostname)
  return host && `https://${host}`
}
