/** The link by which another service hands over a provider. Anyone can write one, so nothing in it is trusted. */
import { AGENT_PROTOCOL_CLIENT_TYPES } from '@/constants/client-types'
import { safeHttpUrl } from '@/lib/external-url'
import { oneOf } from '@/utils/one-of'
import { isRecord, trimmedText } from '@/utils/records'

const LONGEST_PAYLOAD = 16_384
/** Line breaks, and marks that turn text around or hide it. */
const INVISIBLE = /[\p{Cc}\p{Cf}]/gu
const isAllowedClientType = oneOf(AGENT_PROTOCOL_CLIENT_TYPES)

export class PayloadError extends Error {
  constructor(
    readonly reason: 'missing' | 'decode' | 'kind' | 'version' | 'baseUrl' | 'apiKey' | 'clientType',
  ) {
    super(`provider link refused: ${reason}`)
  }
}

function decode(text: string): unknown {
  try {
    const bytes = Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), (byte) =>
      byte.charCodeAt(0),
    )
    return JSON.parse(new TextDecoder().decode(bytes))
  } catch {
    throw new PayloadError('decode')
  }
}

/** "https://vendor.example@elsewhere.example" reads like one host and leads to another. */
function isPlainWebAddress(address: string): boolean {
  if (!safeHttpUrl(address) || address.match(INVISIBLE)) return false
  const { username, password } = new URL(address)
  return !username && !password
}

export function parseProviderConnectPayload(text: string) {
  if (!text.trim()) throw new PayloadError('missing')
  const given = text.length <= LONGEST_PAYLOAD && decode(text.trim())
  if (!isRecord(given)) throw new PayloadError('decode')
  if (given.kind !== 'tavro-provider-import') throw new PayloadError('kind')
  if (given.v !== 1) throw new PayloadError('version')
  const baseUrl = trimmedText(given.base_url)
  if (!isPlainWebAddress(baseUrl)) throw new PayloadError('baseUrl')
  const apiKey = trimmedText(given.api_key)
  if (!apiKey || apiKey.match(INVISIBLE)) throw new PayloadError('apiKey')
  const clientType = trimmedText(given.client_type) || 'openai-completions'
  if (!isAllowedClientType(clientType)) throw new PayloadError('clientType')
  // The parsed address shows which host is meant, in spite of look-alike letters and backslashes.
  const { host, href } = new URL(baseUrl)
  return {
    name: trimmedText(given.name).replace(INVISIBLE, '') || host,
    baseUrl: href.replace(/\/+$/, ''),
    apiKey,
    clientType,
    template: trimmedText(given.template) || undefined,
  }
}
