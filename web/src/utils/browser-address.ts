/** Addresses of servers that run on the bot's own machine: the only ones that a browser tab reaches. */
export type BrowserAddress = {
  port: number
  /** Path, query and fragment, at least "/". */
  path: string
  /** "localhost:", the port and the path, however the address was written. */
  display: string
}

/** Finds addresses of local servers in a text. Their port may still be impossible. */
export const LOCALHOST_URL_REGEX = /(?:https?:\/\/)?(?:localhost|127\.0\.0\.1|\[::1\]):\d+(?:\/[^\s)\]]*)?/gi

const LOCAL_HOSTS = new Set(['localhost', '127.0.0.1', '[::1]'])
const BAD_PORT = 'Browser address must include a port from 1 to 65535'

export const defaultBrowserAddress = () => 'localhost:5173/'

export function parseBrowserAddress(raw: string): BrowserAddress {
  let text = raw.trim() || defaultBrowserAddress()
  if (/^:\d+(?:$|[/?#])/.test(text)) text = `localhost${text}`
  else if (/^\d+(?:$|[/?#])/.test(text)) text = `localhost:${text}`
  if (!/^https?:\/\//i.test(text)) text = `http://${text}`

  // Read the port from the text: the parser drops a scheme's usual port, and has its own message for an impossible one.
  const written = /^https?:\/\/(?:\[[^\]]*\]|[^/:?#]+):(\d+)/i.exec(text)?.[1]
  if (written !== undefined && !isPort(Number(written))) throw new Error(BAD_PORT)
  if (!URL.canParse(text)) throw new Error('Invalid browser address')
  const url = new URL(text)
  if (!LOCAL_HOSTS.has(url.hostname.toLowerCase())) {
    throw new Error('Browser address must use localhost, 127.0.0.1 or [::1]')
  }
  const port = Number(written ?? url.port)
  if (!isPort(port)) throw new Error(BAD_PORT)
  const path = `${url.pathname || '/'}${url.search}${url.hash}`
  return { port, path, display: `localhost:${port}${path}` }
}

const isPort = (port: number) => Number.isInteger(port) && port >= 1 && port <= 65535

export function tryParseLocalhostHref(text: string): BrowserAddress | undefined {
  if (!text) return undefined
  try {
    return parseBrowserAddress(text)
  } catch {
    return undefined
  }
}
