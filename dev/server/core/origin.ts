import type { IncomingMessage } from 'node:http'
import { Failure } from './failure'

const OWN_HOST = /^(?:127\.0\.0\.1|(?:[\w-]+\.)*localhost)(?::\d+)?$/

/**
 * The address of a request to one of this server's own names. Another site can point its name at the loopback address;
 * its page then has the "same origin" as this server, and only the Host header gives it away.
 */
export function ownUrl({ url = '/', headers: { host = '' } }: IncomingMessage): URL {
  if (!OWN_HOST.test(host)) throw new Failure(403, 'http.forbidden')
  if (!url.startsWith('/') || !URL.canParse(url, 'http://localhost'))
    throw new Failure(400, 'http.bad_request')
  return new URL(url, 'http://localhost')
}

const place = (address: string) => address.replace(/^https?:\/\//, '').replace(/^127\.0\.0\.1\b/, 'localhost')

export function isForeignOrigin({ headers: { origin, host = '' } }: IncomingMessage) {
  return origin !== undefined && place(origin) !== place(host)
}

/** Another site's page must not act with this user's cookie, nor reach the control address. */
export function refuseForeignOrigin(request: IncomingMessage) {
  if (request.method !== 'GET' && isForeignOrigin(request))
    throw new Failure(403, 'CROSS_ORIGIN_REQUEST_FORBIDDEN')
}
