/**
 * Control-plane calls that answer JSON. Each failure is a `PlatformApiError`: its message is ready to show,
 * its reason is what callers branch on.
 */
import { parsedOrText } from '@/utils/records'
import { platformFetch, platformFetchUnscoped } from './api-client'
import { apiErrorCorrelation, parsePlatformError } from './api-error'
import { apiErrorFallbackMessage, resolveApiErrorMessage } from './api-error-text'

const START_READ_LIMIT_MS = 15_000

export type PlatformRequestOptions = {
  /** Leaves the team out, for calls about the user and about the sign-in itself. */
  unscoped?: boolean
  fallback?: string
}
type ErrorFields = { status: number; reason?: string; body?: unknown; requestId?: string; traceId?: string }

export class PlatformApiError extends Error {
  override name = 'PlatformApiError'
  readonly status: number
  readonly reason?: string
  readonly body?: unknown
  readonly requestId?: string
  readonly traceId?: string

  constructor(message: string, fields: ErrorFields) {
    super(message)
    this.status = fields.status
    this.reason = fields.reason
    this.body = fields.body
    this.requestId = fields.requestId
    this.traceId = fields.traceId
  }
}

export const isPlatformApiErrorReason = (error: unknown, reason: string) =>
  error instanceof PlatformApiError && error.reason === reason

export async function platformJson<Answer = unknown>(
  path: string,
  init: RequestInit = {},
  options: PlatformRequestOptions = {},
): Promise<Answer> {
  return readAnswer<Answer>(await send(path, init, options), init, options)
}

/** As `platformJson`, with null for what does not exist yet. */
export async function platformJsonOrNull<Answer = unknown>(
  path: string,
  init: RequestInit = {},
  options: PlatformRequestOptions = {},
): Promise<Answer | null> {
  const response = await send(path, init, options)
  return response.status === 404 ? null : readAnswer<Answer>(response, init, options)
}

export const jsonBody = (method: string, body: unknown): RequestInit => ({
  method,
  headers: { 'Content-Type': 'application/json' },
  body: JSON.stringify(body),
})

/** A time limit for the reads that a start waits for: without an answer they fail, so that they are sent again. */
export const startReadLimit = (): RequestInit => ({ signal: AbortSignal.timeout(START_READ_LIMIT_MS) })

/** Request settings that name the team, for a read whose answer is cached under that team. */
export const forTeam = (teamId: string): RequestInit => (teamId ? { headers: { 'X-Team-Id': teamId } } : {})

export const jsonBodyForTeam = (method: string, body: unknown, teamId: string): RequestInit => ({
  ...jsonBody(method, body),
  headers: { 'Content-Type': 'application/json', ...(teamId && { 'X-Team-Id': teamId }) },
})

const send = (path: string, init: RequestInit, { unscoped }: PlatformRequestOptions) =>
  (unscoped ? platformFetchUnscoped : platformFetch)(path, init)

async function readAnswer<Answer>(
  response: Response,
  { method }: RequestInit,
  { fallback }: PlatformRequestOptions,
): Promise<Answer> {
  if (!response.ok) throw await platformApiErrorFromResponse(response, fallback)
  const answer: unknown = response.status === 204 ? {} : await response.json()
  if (answer !== null && typeof answer === 'object') return answer as Answer
  // Read as an empty record, it would say that a person has no team.
  if (!method) throw new SyntaxError('The answer is no record')
  return {} as Answer
}

export async function readErrorBody(response: Response): Promise<unknown> {
  const text = await response.text().catch(() => '')
  return text ? parsedOrText(text) : undefined
}

export function platformApiError(response: Response, body: unknown, fallback?: string): PlatformApiError {
  const { status } = response
  return new PlatformApiError(
    resolveApiErrorMessage({ status, body }, fallback ?? apiErrorFallbackMessage()),
    { status, reason: parsePlatformError(body)?.reason, body, ...apiErrorCorrelation({ body, response }) },
  )
}

export const platformApiErrorFromResponse = async (response: Response, fallback?: string) =>
  platformApiError(response, await readErrorBody(response), fallback)

/** An error that the client finds by itself, without an answer. */
export const clientPlatformError = (status: number, reason?: string) =>
  new PlatformApiError(resolveApiErrorMessage({ status, reason }, apiErrorFallbackMessage()), {
    status,
    reason,
  })
