import type { Readable } from 'node:stream'

export type Headers = Record<string, string | string[]>

/** An answer other than plain JSON with status 200. */
export class Reply {
  constructor(
    readonly status: number,
    readonly body?: Buffer | string,
    readonly headers: Headers = {},
  ) {}
}

/** An answer whose body is passed on as it comes. */
export class StreamedReply extends Reply {
  constructor(
    status: number,
    readonly stream: Readable,
    headers: Headers,
  ) {
    super(status, undefined, headers)
  }
}

export function json(value: unknown, status = 200, headers: Headers = {}) {
  return new Reply(status, JSON.stringify(value), { 'Content-Type': 'application/json', ...headers })
}

export function html(body: string, status = 200, headers: Headers = {}) {
  return new Reply(status, body, { 'Content-Type': 'text/html; charset=utf-8', ...headers })
}

/** The bare pages that stand in for another service's site, all under one title. */
export const plainPages =
  (title: string) =>
  (body: string, status = 200) =>
    html(
      `<!doctype html><title>${title}</title><body style="font: 16px system-ui; margin: 4rem">${body}`,
      status,
    )

export function bytes(body: Buffer, type: string, headers: Headers = {}) {
  return new Reply(200, body, { 'Content-Type': type, ...headers })
}

export function redirect(location: string, headers: Headers = {}) {
  return new Reply(302, '', { Location: location, ...headers })
}
