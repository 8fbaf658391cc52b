/** Downloads for previews, which are refused before a huge file fills the memory. */
import { client } from '@tavro/sdk'
import { sdkRawFetch } from './api-client'
import { type ErrorRecord } from './api-error'
import { isRecord, parsedOrText } from '@/utils/records'

export type DataPlaneRequest = {
  /** A path template of the data plane, with its values in braces. */
  url: string
  path?: Record<string, unknown>
  query?: Record<string, unknown>
}
export type DownloadTarget = DataPlaneRequest | { src: string }
/**
 * Being too large is a result to check for, whereas a failed or aborted download rejects.
 */
export type TooLarge = { ok: false; reason: 'too-large'; maxBytes: number }
export type BoundedOptions = { target: DownloadTarget; maxBytes: number; signal?: AbortSignal }

type Chunk = Uint8Array<ArrayBuffer>

/**
 * Stands in where the page has no usable origin, so that relative addresses can still be parsed.
 */
const PLACEHOLDER_ORIGIN = 'http://localhost'
const IN_PAGE = /^(?:blob|data):/i

export async function fetchBoundedBlob({
  target,
  maxBytes,
  signal,
  mimeType,
}: BoundedOptions & { mimeType?: string }): Promise<{ ok: true; blob: Blob } | TooLarge> {
  const read = await readBoundedChunks(target, maxBytes, signal)
  if (!read.ok) return read
  // A blank type falls through like a missing one: first the caller's, then the header's, then the
  // general one.
  const type = mimeType?.trim() || read.contentType || 'application/octet-stream'
  return { ok: true, blob: new Blob(read.chunks, { type }) }
}

export async function fetchBoundedText({
  target,
  maxBytes,
  signal,
}: BoundedOptions): Promise<{ ok: true; text: string } | TooLarge> {
  const read = await readBoundedChunks(target, maxBytes, signal)
  if (!read.ok) return read
  const decoder = new TextDecoder()
  // One decoder takes the chunks in order and holds back an unfinished character until the next;
  // the last `decode()` flushes what is left.
  const parts = read.chunks.map((chunk) => decoder.decode(chunk, { stream: true }))
  return { ok: true, text: parts.join('') + decoder.decode() }
}

export async function readBoundedChunks(
  target: DownloadTarget,
  maxBytes: number,
  callerSignal?: AbortSignal,
): Promise<{ ok: true; chunks: Chunk[]; contentType: string } | TooLarge> {
  callerSignal?.throwIfAborted()
  // Ends the request from in here, as the caller's signal can't be aborted from this side.
  const transfer = new AbortController()
  const signals = callerSignal ? [callerSignal, transfer.signal] : [transfer.signal]
  const response = await openResponse(target, AbortSignal.any(signals))
  const reader = (response.body as ReadableStream<Chunk> | null)?.getReader()
  // A response without a body is done from the start: no chunks, and nothing to cancel.
  let isDone = !reader
  try {
    // Catches an abort during the wait for the response. It stands inside the `try` so that the
    // body is canceled too.
    callerSignal?.throwIfAborted()
    const tooLarge: TooLarge = { ok: false, reason: 'too-large', maxBytes }
    if (declaredBytes(response) > maxBytes) return tooLarge

    const chunks: Chunk[] = []
    let size = 0
    while (reader && !isDone) {
      const { done, value } = await reader.read()
      callerSignal?.throwIfAborted()
      // Set only after the abort check, so that an abort still leads to the cleanup below.
      isDone = done
      if (!value?.byteLength) continue
      size += value.byteLength
      // Checked before the chunk is kept: with a limit of 10, pieces of 6 and 5 bytes make 11, and
      // the second is dropped.
      if (size > maxBytes) return tooLarge
      chunks.push(value)
    }
    return { ok: true, chunks, contentType: response.headers.get('content-type')?.trim() ?? '' }
  } finally {
    if (!isDone) {
      // Not awaited, and its failure is swallowed, so that it can't replace the result or the
      // error on its way out.
      reader?.cancel().catch(() => {})
      transfer.abort()
    }
  }
}

/**
 * Gives 0 for a missing, malformed or unsafely large length, which passes the first check and
 * leaves the decision to the count of bytes read.
 */
function declaredBytes(response: Response): number {
  const length = response.headers.get('content-length')?.trim() ?? ''
  return /^\d+$/.test(length) && Number.isSafeInteger(Number(length)) ? Number(length) : 0
}

export async function openResponse(target: DownloadTarget, signal?: AbortSignal): Promise<Response> {
  if ('url' in target) return openSdkStream(target, signal)
  const subpath = resolveApiSubpath(target.src)
  if (subpath) return openSdkStream({ url: subpath }, signal)

  const src = target.src.trim()
  // Addresses outside the data plane get no cookies.
  const response = await sdkRawFetch()(src, IN_PAGE.test(src) ? { signal } : { signal, credentials: 'omit' })
  if (!response.ok) throw toHttpError(parsedOrText(await response.text()), response)
  return response
}

export async function openSdkStream(request: DataPlaneRequest, signal?: AbortSignal): Promise<Response> {
  // `stream` leaves a good body unread, so that the caller can count it.
  const { response, error } = await client.get({ ...request, signal, parseAs: 'stream' })
  // Without an answer there is no response, whatever the type says.
  if (!(response as Response | undefined)) throw error
  if (!response.ok) throw toHttpError(error, response)
  return response
}

/** The path below the data-plane base, when the address leads there. */
export function resolveApiSubpath(rawSrc: string): string | undefined {
  const src = rawSrc.trim()
  if (!src || IN_PAGE.test(src)) return undefined
  const { origin } = globalThis.location ?? {}
  // An opaque origin reads as the text "null", which is no base for an address.
  const pageOrigin = origin && origin !== 'null' ? origin : PLACEHOLDER_ORIGIN
  try {
    const base = new URL(client.getConfig().baseUrl?.trim() || '/api', pageOrigin)
    const target = new URL(src, new URL('/', base))
    if (target.protocol !== base.protocol || target.host !== base.host) return undefined
    // Without its trailing slashes, a base of `/api/` matches like `/api`, and a base of `/`
    // becomes empty, so every path lies below it.
    const basePath = base.pathname.replace(/\/+$/, '')
    // The slash keeps `/api/tavroX` from passing as part of `/api/tavro`.
    if (target.pathname !== basePath && !target.pathname.startsWith(`${basePath}/`)) return undefined
    return (target.pathname.slice(basePath.length) || '/') + target.search
  } catch {
    return undefined
  }
}

/**
 * Keeps `response` in the record, where `apiErrorCorrelation` can look for ids in its headers.
 * Text becomes `detail`; an array or another value without fields leaves it empty.
 */
export function toHttpError(body: unknown, response: Response): ErrorRecord {
  if (!isRecord(body) || Array.isArray(body)) {
    return { detail: typeof body === 'string' ? body : '', status: response.status, response }
  }
  return { ...body, status: typeof body.status === 'number' ? body.status : response.status, response }
}
