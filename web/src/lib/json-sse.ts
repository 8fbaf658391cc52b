/**
 * Server-sent streams of JSON events. A refused stream fails with the decoded answer, one that breaks off
 * fails after its last event, and nothing reconnects by itself.
 */
import { reportingFetch } from './api-client'
import { parseTavroError, withErrorResponse } from './api-error'
import { isRecord } from '@/utils/records'
import { takeTurn } from '@/utils/take-turn'
import { asNoAnswer } from './api-error-request'
import { apiErrorFromResponse, resolveApiErrorMessage } from './api-error-text'
import { renderI18nMessage } from '@/i18n/catalogs'

const BYTES_PER_TURN = 32 * 1024
/** Servers send something well within this time; the desktop shell uses the same limit. */
const SILENCE_LIMIT_MS = 120_000
const SILENCE_CHECK_MS = 10_000

export type SSEErrorEvent = {
  type: 'error'
  message: string
  detail?: string
  code?: string
  request_id?: string
  trace_id?: string
  args?: Record<string, unknown>
}

export type SSERequestOptions = {
  headers: Record<string, string>
  signal?: AbortSignal
  fetch: typeof fetch
  onSseError: (failure: unknown) => void
  responseValidator: (data: unknown) => Promise<void>
  sseMaxRetryAttempts: number
}

export type JsonSseConfig<Event> = {
  open: (options: SSERequestOptions) => Promise<{ stream: AsyncIterable<unknown> }>
  isEvent: (value: unknown) => value is Event
  /** These two texts are for the log. What users read comes from the error decoder. */
  invalidEventMessage: string
  failureMessage: string
  normalizeEvent?: (event: Event) => Event
  /** For a stream that can flood, such as a script's output: it is read a little at a time. */
  paced?: boolean
  signal?: AbortSignal
}

export async function openJsonSseStream<Event>(
  config: JsonSseConfig<Event>,
): Promise<{ stream: AsyncGenerator<Event> }> {
  let failure: { value: unknown } | undefined
  const { stream } = await config.open({
    headers: { Accept: 'text/event-stream' },
    signal: config.signal,
    fetch: config.paced ? fetchPaced : fetchSSEProblem,
    onSseError: (value) => {
      failure = { value: asNoAnswer(value) }
    },
    responseValidator: async (data) => {
      if (!config.isEvent(data)) throw new Error(config.invalidEventMessage)
    },
    sseMaxRetryAttempts: 1,
  })

  async function* events(): AsyncGenerator<Event> {
    for await (const raw of stream) {
      if (!config.isEvent(raw)) throw new Error(config.invalidEventMessage)
      const event = isSSEErrorEvent(raw) ? (localizeSSEErrorEvent(raw) as Event) : raw
      yield config.normalizeEvent?.(event) ?? event
    }
    if (failure) throw normalizeSSEFailure(failure.value, config.failureMessage)
  }
  return { stream: events() }
}

/** Like `openJsonSseStream`, but opens the stream on the first read. */
export async function* streamJsonSse<Event>(config: JsonSseConfig<Event>): AsyncGenerator<Event> {
  yield* (await openJsonSseStream(config)).stream
}

export const fetchSSEProblem: typeof fetch = async (input, init) => {
  const response = await reportingFetch(input, init)
  if (response.ok) return new Response(response.body?.pipeThrough(limitSilence()), response)
  const body: unknown = await response
    .clone()
    .json()
    .catch(() => undefined)
  if (isRecord(body) && !Array.isArray(body)) {
    throw withErrorResponse({ ...body, status: response.status }, response)
  }
  throw await apiErrorFromResponse(response, response.statusText)
}

/** Breaks off a stream that falls silent: a connection that was lost while the computer slept may never end by itself. */
function limitSilence() {
  let heardAt = Date.now()
  let check: ReturnType<typeof setInterval> | undefined
  return new TransformStream<Uint8Array, Uint8Array>({
    start(stream) {
      // A single timer would stand still during the sleep.
      check = setInterval(() => {
        if (Date.now() - heardAt < SILENCE_LIMIT_MS) return
        clearInterval(check)
        stream.error(new TypeError('The stream fell silent'))
      }, SILENCE_CHECK_MS)
    },
    transform(bytes, stream) {
      heardAt = Date.now()
      stream.enqueue(bytes)
    },
    flush: () => clearInterval(check),
  })
}

/** Splits the stream into small pieces: a flood arrives in megabytes, each of which would be parsed in one task. */
const fetchPaced: typeof fetch = async (input, init) => {
  const response = await fetchSSEProblem(input, init)
  if (!response.body) return response
  const inTurns = new TransformStream<Uint8Array, Uint8Array>({
    async transform(chunk, pieces) {
      for (let start = 0; start < chunk.length; start += BYTES_PER_TURN) {
        // Don't pause in a hidden window: it has nothing to draw, and its timers are slow.
        if (start > 0 && !document.hidden) await takeTurn()
        pieces.enqueue(chunk.subarray(start, start + BYTES_PER_TURN))
      }
    },
  })
  return new Response(response.body.pipeThrough(inTurns), response)
}

export const isOptionalText = (value: unknown) => value === undefined || typeof value === 'string'

export function isSSEErrorEvent(value: unknown): value is SSEErrorEvent {
  return (
    isRecord(value) &&
    value.type === 'error' &&
    typeof value.message === 'string' &&
    [value.detail, value.code, value.request_id, value.trace_id].every(isOptionalText) &&
    (value.args === undefined || (isRecord(value.args) && !Array.isArray(value.args)))
  )
}

export const localizeSSEErrorEvent = <Event extends SSEErrorEvent>(event: Event): Event => ({
  ...event,
  message: resolveApiErrorMessage(event, renderI18nMessage('errors.internal')),
})

export function normalizeSSEFailure(failure: unknown, fallback: string): unknown {
  if (parseTavroError(failure) || failure instanceof Error) return failure
  if (typeof failure === 'string' && failure.trim()) return new Error(failure)
  if (isRecord(failure) && (typeof failure.message === 'string' || typeof failure.status === 'number')) {
    return failure
  }
  return new Error(fallback)
}
