import type { IncomingMessage } from 'node:http'
import { Failure } from './failure'

const place = (address: string) => address.replace(/^https?:\/\//, '').replace(/^127\.0\.0\.1\b/, 'localhost')

export function isForeignOrigin({ headers: { origin, host = '' } }: IncomingMessage) {
  return origin !== undefined && place(origin) !== place(host)
}

/** Another site's page must not act with this user's cookie, nor reach the control address. */
export function refuseForeignOrigin(request: IncomingMessage) {
  if (request.method !== 'GET' && isForeignOrigin(request))
    throw new Failure(403, 'CROSS_ORIGIN_REQUEST_FORBIDDEN')
}
