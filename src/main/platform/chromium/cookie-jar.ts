import { rmSync } from 'node:fs'
import { asList, asRecord } from '../../../shared/records'
import type { SecureStorage } from '..'
import { readJsonFile, writeJsonFile } from '../../json-file'

interface Cookie {
  name: string
  value: string
  path: string
  secure: boolean
  /** Milliseconds since the epoch; missing for a session cookie. */
  expires?: number
}

const SAVE_DELAY_MS = 200
const LOOPBACK_HOST = /^(?:.+\.)?localhost$|^127\.|^\[::1\]$/

/**
 * The shell's sign-in cookies, one set for each server: its other hosts and ports get none. Session cookies are saved
 * as well, since closing the window ends this process. The file is encrypted where the system has a keyring.
 */
export function createCookieJar(path: string, encryption: () => SecureStorage | undefined = () => undefined) {
  let opened: Map<string, Cookie[]> | undefined
  const servers = () => (opened ??= new Map(Object.entries(readSaved(path, encryption()))))
  let saving: NodeJS.Timeout | undefined

  function change(url: URL, cookies: Cookie[]) {
    if (cookies.length) servers().set(url.host, cookies)
    else servers().delete(url.host)
    saving ??= setTimeout(save, SAVE_DELAY_MS)
  }

  function save() {
    if (!saving) return
    clearTimeout(saving)
    saving = undefined
    try {
      // A removal succeeds on a full disk, too.
      if (servers().size === 0) return rmSync(path, { force: true })
      const cookies = Object.fromEntries(servers())
      const sealed = encryption()?.encrypt(JSON.stringify(cookies))
      writeJsonFile(path, sealed ? { sealed: Buffer.from(sealed).toString('base64') } : cookies)
    } catch (error) {
      console.error('failed to save the sign-in', error)
    }
  }

  const live = (url: URL) => (servers().get(url.host) ?? []).filter(isLive)

  return {
    /** The value of the Cookie header for a request, empty when there is nothing to send. */
    header(url: URL): string {
      return live(url)
        .filter((cookie) => isPathBelow(url.pathname, cookie.path) && (!cookie.secure || isSecure(url)))
        .toSorted((one, other) => other.path.length - one.path.length)
        .map(({ name, value }) => `${name}=${value}`)
        .join('; ')
    },
    store(url: URL, setCookieHeaders: readonly string[]) {
      const received = setCookieHeaders.flatMap((header) => parseSetCookie(header, url) ?? [])
      if (!received.length) return
      const cookies = new Map(
        [...live(url), ...received].map((cookie) => [`${cookie.name};${cookie.path}`, cookie]),
      )
      change(url, [...cookies.values()].filter(isLive))
    },
    /** Writes at once: after a kill, the former user would still be signed in. */
    clear(url: URL) {
      change(url, [])
      save()
    },
    /** Writes pending changes at once. */
    save,
  }
}

function parseSetCookie(header: string, url: URL): Cookie | undefined {
  const [pair = '', ...attributes] = header.split(';')
  const equals = pair.indexOf('=')
  const name = pair.slice(0, equals).trim()
  if (equals < 0 || !name) return undefined
  const cookie: Cookie = {
    name,
    value: pair.slice(equals + 1).trim(),
    path: defaultPath(url.pathname),
    secure: false,
  }
  let maxAge: number | undefined
  for (const attribute of attributes) {
    const [, key = '', value = ''] = /^\s*([^=\s]*)\s*=?\s*(.*?)\s*$/.exec(attribute) ?? []
    switch (key.toLowerCase()) {
      case 'path':
        if (value.startsWith('/')) cookie.path = value
        break
      case 'secure':
        cookie.secure = true
        break
      case 'domain':
        if (!`.${url.hostname}`.endsWith(`.${value.replace(/^\./, '').toLowerCase()}`)) return undefined
        break
      case 'max-age':
        if (/^-?\d+$/.test(value)) maxAge = Number(value)
        break
      case 'expires':
        if (!Number.isNaN(Date.parse(value))) cookie.expires = Date.parse(value)
        break
    }
  }
  if (maxAge !== undefined) cookie.expires = maxAge > 0 ? Date.now() + maxAge * 1000 : 0
  return cookie.secure && !isSecure(url) ? undefined : cookie
}

const isLive = ({ expires = Infinity }: Cookie) => expires > Date.now()

const isSecure = (url: URL) => url.protocol === 'https:' || LOOPBACK_HOST.test(url.hostname)

const defaultPath = (pathname: string) => pathname.slice(0, pathname.lastIndexOf('/')) || '/'

const isPathBelow = (pathname: string, path: string) =>
  pathname === path || pathname.startsWith(path.endsWith('/') ? path : `${path}/`)

/** With a damaged file the user has to sign in again, but the application starts. */
function readSaved(path: string, encryption: SecureStorage | undefined): Record<string, Cookie[]> {
  try {
    const saved = asRecord(readJsonFile(path))
    const { sealed } = saved
    if (typeof sealed !== 'string') return cookiesOnly(saved)
    if (!encryption) throw new Error('the key to it is missing')
    return cookiesOnly(asRecord(JSON.parse(encryption.decrypt(Buffer.from(sealed, 'base64')))))
  } catch (error) {
    console.error('failed to read the saved sign-in', error)
    return {}
  }
}

/** Drops invalid cookies: a single one would spoil the Cookie header of every request, even after a new sign-in. */
const cookiesOnly = (servers: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(servers).map(([host, cookies]) => [host, asList(cookies).filter(isCookie)]),
  )

const isHeaderText = (value: unknown) => typeof value === 'string' && /^[\t\x20-\x7e\x80-\xff]*$/.test(value)

function isCookie(value: unknown): value is Cookie {
  const { name, value: content, path, secure, expires } = asRecord(value)
  return (
    isHeaderText(name) &&
    isHeaderText(content) &&
    typeof path === 'string' &&
    typeof secure === 'boolean' &&
    ['number', 'undefined'].includes(typeof expires)
  )
}
