import { lookup, type LookupAddress } from 'node:dns'
import { request as requestHttp, type IncomingMessage } from 'node:http'
import { request as requestHttps } from 'node:https'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import type { Readable } from 'node:stream'
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib'
import type { Shell } from './shell'

const maxBytes = 512 * 1024
const maxConcurrent = 6
const maxRedirects = 5
const TIMEOUT_MS = 15_000
const REDIRECTS = [301, 302, 303, 307, 308]

/** Addresses of this computer, of private networks, and others that no public site can have. */
const SPECIAL_IPV4 = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.88.99.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
]
const SPECIAL_IPV6 = ['2001::/23', '2001:db8::/32', '2002::/16', '3fff::/20']

function blockList(networks: readonly string[], family: 'ipv4' | 'ipv6') {
  const list = new BlockList()
  for (const network of networks) {
    const [address = '', prefix] = network.split('/')
    list.addSubnet(address, Number(prefix), family)
  }
  return list
}

const specialIPv4 = blockList(SPECIAL_IPV4, 'ipv4')
const specialIPv6 = blockList(SPECIAL_IPV6, 'ipv6')
const globalIPv6 = blockList(['2000::/3'], 'ipv6')

export function isPublicAddress(address: string): boolean {
  const family = isIP(address)
  if (family === 4) return !specialIPv4.check(address, 'ipv4')
  return family === 6 && globalIPv6.check(address, 'ipv6') && !specialIPv6.check(address, 'ipv6')
}

export function validateURL(input: string | URL): URL {
  const url = new URL(input)
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const isAllowed =
    (url.protocol === 'http:' || url.protocol === 'https:') &&
    !url.username &&
    !url.password &&
    (isIP(host) === 0 || isPublicAddress(host))
  if (!isAllowed) throw new Error('Invalid icon URL')
  return url
}

/** Resolves a name for a connection, which then goes to the very addresses that were checked here. */
export const publicLookup: LookupFunction = (hostname, options, callback) => {
  lookup(hostname, { ...options, all: true }, (error, addresses) => {
    if (error) return callback(error, [])
    const checked = checkAddresses(addresses)
    if (checked instanceof Error) return callback(checked, [])
    if (options.all) return callback(null, checked)
    callback(null, checked[0]!.address, checked[0]!.family)
  })
}

/** Refuses all addresses if one of them is private, since the connection may use any of them. */
function checkAddresses(addresses: LookupAddress[]): LookupAddress[] | Error {
  const isPublic = addresses.length > 0 && addresses.every(({ address }) => isPublicAddress(address))
  return isPublic ? addresses : new Error('Icon host must be public')
}

/** Runs at most `limit` calls at once. The others wait in the order in which they came. */
function createTurns(limit: number) {
  const waiting: (() => void)[] = []
  let running = 0
  return async function inTurn<Result>(run: () => Promise<Result>): Promise<Result> {
    if (running < limit) running++
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await run()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }
}

const inTurn = createTurns(maxConcurrent)

/** Fetches an image from a public site and answers it as a data address. */
export async function loadRemoteIcon(input: unknown, lookupHost = publicLookup): Promise<string> {
  if (typeof input !== 'string') throw new Error('Invalid icon URL')
  const url = validateURL(input)
  return await inTurn(async () => {
    const abort = new AbortController()
    const timer = setTimeout(() => abort.abort(), TIMEOUT_MS)
    try {
      return await readIcon(await follow(url, lookupHost, abort.signal))
    } finally {
      clearTimeout(timer)
      abort.abort()
    }
  })
}

async function follow(url: URL, lookupHost: LookupFunction, signal: AbortSignal): Promise<IncomingMessage> {
  for (let redirects = 0; ; redirects++) {
    const response = await get(url, lookupHost, signal)
    if (!REDIRECTS.includes(response.statusCode ?? 0)) return response
    response.destroy()
    const { location } = response.headers
    if (!location || redirects === maxRedirects) throw new Error('Invalid icon redirect')
    url = validateURL(new URL(location, url))
  }
}

function get(url: URL, lookupHost: LookupFunction, signal: AbortSignal): Promise<IncomingMessage> {
  const request = url.protocol === 'https:' ? requestHttps : requestHttp
  return new Promise((resolve, reject) => {
    const headers = { 'Accept-Encoding': 'identity' }
    request(url, { agent: false, headers, lookup: lookupHost, signal }, resolve).on('error', reject).end()
  })
}

async function readIcon(response: IncomingMessage): Promise<string> {
  const { statusCode = 0, headers } = response
  const type = (headers['content-type'] ?? '').split(';')[0]!.trim().toLowerCase()
  if (statusCode < 200 || statusCode > 299 || !type.startsWith('image/'))
    throw new Error('Icon request failed')
  if (Number(headers['content-length'] ?? 0) > maxBytes) throw new Error('Icon too large')
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of decode(response) as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw new Error('Icon too large')
    chunks.push(chunk)
  }
  if (size === 0) throw new Error('Empty icon')
  return `data:${type};base64,${Buffer.concat(chunks).toString('base64')}`
}

/** Some servers compress although they were asked not to. */
function decode(response: IncomingMessage): Readable {
  const encoding = (response.headers['content-encoding'] ?? 'identity').trim().toLowerCase()
  if (encoding === 'identity') return response
  const decoder = decoderFor(encoding)
  response.on('error', (error) => decoder.destroy(error))
  return response.pipe(decoder)
}

function decoderFor(encoding: string) {
  if (encoding === 'gzip') return createGunzip()
  if (encoding === 'deflate') return createInflate()
  if (encoding === 'br') return createBrotliDecompress()
  throw new Error('Unsupported icon encoding')
}

/** Logos from other sites, fetched for the page. */
export function registerRemoteIcons({ channels }: Shell) {
  channels.handle('desktop:load-remote-icon', (_window, url) => loadRemoteIcon(url))
}
