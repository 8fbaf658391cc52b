/**
 * Reads what a failure says, wherever the parts of it are nested: the data plane's code or the control plane's
 * reason, arguments, status, fault and the ids to quote to support. `api-error-text` turns it into words.
 */
import { asRecord, isRecord, trimmedText } from '@/utils/records'

export const apiErrorFaults = ['client', 'server', 'dependency', 'canceled'] as const
export type ApiErrorFault = (typeof apiErrorFaults)[number]
export type ErrorArgs = Record<string, unknown>
export type CorrelationIds = { requestId?: string; traceId?: string }

type Decoded = CorrelationIds & {
  args: ErrorArgs
  /** The server's own text: for diagnostics, never shown. */
  message?: string
  status?: number
  fault?: ApiErrorFault
}
export type ParsedTavroError = Decoded & { code: string }
export type ParsedPlatformError = Decoded & { reason: string }

/** Throw this to show its message as it stands. Messages of other errors never reach the screen. */
export class UserFacingError extends Error {
  override name = 'UserFacingError'
}

export type ErrorRecord = Record<string, unknown>

const PLATFORM_ERROR_CODE = /^[A-Z][A-Z0-9_]*$/
const NESTED_FIELDS = [
  'body',
  'data',
  'error',
  'detail',
  'response',
  'feedback',
  'metadata',
  'cause',
  'message',
] as const
const CORRELATION_KEYS = new Set(['fault', 'request_id', 'trace_id'])
const TRANSIENT_IDEMPOTENCY_STATUSES = new Set([408, 429])

const textOf = (value: unknown) => trimmedText(value) || undefined
const isReason = (code: string) => PLATFORM_ERROR_CODE.test(code)

export function collectErrorRecords(failure: unknown): ErrorRecord[] {
  const found = new Set<ErrorRecord>()
  const visit = (value: unknown) => {
    if (!isRecord(value) || found.has(value)) return
    found.add(value)
    for (const field of NESTED_FIELDS) visit(value[field])
  }
  visit(failure)
  return [...found]
}

const isKratosBody = (record: ErrorRecord) =>
  typeof record.code === 'number' && typeof record.reason === 'string'

export function tavroCodeOf(record: ErrorRecord): string | undefined {
  const code = textOf(record.code) ?? textOf(record.error_code)
  return code && !isReason(code) ? code : undefined
}

export function readStatus(record: ErrorRecord): number | undefined {
  if (typeof record.status === 'number') return record.status
  return isKratosBody(record) ? (record.code as number) : undefined
}

export function readFault(record: ErrorRecord): ApiErrorFault | undefined {
  const known = (value: unknown) => apiErrorFaults.find((fault) => fault === value)
  return known(record.fault) ?? (isKratosBody(record) ? known(asRecord(record.metadata).fault) : undefined)
}

function pickErrorDetail(value: unknown): string | undefined {
  if (typeof value === 'string') return textOf(value)
  for (const record of collectErrorRecords(value)) {
    const text = textOf(record.message) ?? textOf(record.error) ?? textOf(record.detail)
    if (text) return text
  }
  return undefined
}

export function parseTavroError(failure: unknown): ParsedTavroError | null {
  for (const record of collectErrorRecords(failure)) {
    const code = tavroCodeOf(record)
    if (!code) continue
    return {
      code,
      args: asRecord(record.args),
      message: pickErrorDetail(record),
      ...apiErrorCorrelation(failure),
      status: readStatus(record),
      fault: readFault(record),
    }
  }
  return null
}

export function parsePlatformError(failure: unknown): ParsedPlatformError | null {
  const records = collectErrorRecords(failure)
  // An error object knows its reason but not the arguments. The body inside it has both, so try that first.
  for (const record of [...records.filter((each) => !(each instanceof Error)), ...records]) {
    const parsed = platformErrorOf(record)
    if (parsed) return parsed
  }
  return null
}

function platformErrorOf(record: ErrorRecord): ParsedPlatformError | null {
  const shared = { status: readStatus(record), fault: readFault(record) }
  if (typeof record.code === 'string') {
    const reason = record.code.trim()
    if (!isReason(reason)) return null
    return {
      reason,
      args: asRecord(record.args),
      message: textOf(record.detail),
      requestId: textOf(record.request_id),
      traceId: textOf(record.trace_id),
      ...shared,
    }
  }
  const reason = textOf(record.reason)
  if (!reason || !isReason(reason)) return null
  const metadata = asRecord(record.metadata)
  return {
    reason,
    args: Object.fromEntries(Object.entries(metadata).filter(([key]) => !CORRELATION_KEYS.has(key))),
    message: textOf(record.message),
    requestId: textOf(metadata.request_id),
    traceId: textOf(metadata.trace_id),
    ...shared,
  }
}

export const apiErrorReason = (failure: unknown) => parsePlatformError(failure)?.reason
export const isApiErrorCode = (failure: unknown, code: string) => parseTavroError(failure)?.code === code

export function apiErrorStatus(failure: unknown): number | undefined {
  return (
    parseTavroError(failure)?.status ??
    parsePlatformError(failure)?.status ??
    collectErrorRecords(failure)
      .map((record) => record.status)
      .find((status) => typeof status === 'number')
  )
}

export const apiErrorFault = (failure: unknown) =>
  collectErrorRecords(failure)
    .map(readFault)
    .find((fault) => fault !== undefined)

/** Whether the server answered with a failure, so that what was asked for did not happen. */
export const isApiErrorAnswered = (failure: unknown) =>
  apiErrorStatus(failure) !== undefined && apiErrorFault(failure) !== 'canceled'

/** Whether the outcome is open, so that a retry has to reuse its key: the server then drops the duplicate. */
export function shouldPreserveIdempotencyKeyOnError(failure: unknown): boolean {
  const status = apiErrorStatus(failure)
  return (
    status === undefined || (status >= 500 && status <= 599) || TRANSIENT_IDEMPOTENCY_STATUSES.has(status)
  )
}

export function apiErrorCorrelation(failure: unknown): CorrelationIds {
  const records = collectErrorRecords(failure)
  for (const record of records) {
    const requestId = textOf(record.request_id) ?? textOf(record.requestId)
    const traceId = textOf(record.trace_id) ?? textOf(record.traceId)
    if (requestId || traceId) return { requestId, traceId }
  }
  for (const { headers } of records) {
    if (!(headers instanceof Headers)) continue
    const requestId = textOf(headers.get('X-Request-ID'))
    const traceId = textOf(headers.get('X-Trace-ID'))
    if (requestId || traceId) return { requestId, traceId }
  }
  return {}
}

export function hasApiErrorCorrelation(failure: unknown): boolean {
  const { requestId, traceId } = apiErrorCorrelation(failure)
  return Boolean(requestId || traceId)
}

/** Returns the failure with the ids of its answer, which would otherwise be lost with the headers. */
export function withErrorResponse(failure: unknown, response?: Response): unknown {
  const { requestId, traceId } = apiErrorCorrelation({ error: failure, response })
  if (!requestId && !traceId) return failure
  if (failure instanceof Error) return Object.assign(failure, { requestId, traceId })
  const fields = typeof failure === 'string' ? { message: failure } : asRecord(failure)
  return { ...fields, requestId, traceId }
}

/**
 * Whether a failed write may have been done. A conflict may be with its own first try, which a browser repeats by itself.
 * The other statuses come from something in between, which doesn't know what the server has done.
 */
export const mayBeDone = (failure: unknown) =>
  failure instanceof TypeError || [408, 409, 502, 504].includes(apiErrorStatus(failure) ?? 0)

/**
 * Waits for a creation that the server would do twice, if its person tried again. If nothing answered it, or a conflict
 * with what a first try may have made, the list is read once: a record that is new there, and equals all that was sent,
 * is the answer. `former` has the ids from before the first try, or undefined if that list is not known.
 */
export async function madeOnce<Made extends { id?: string }>(
  creation: Promise<{ data: Made }>,
  look: {
    former: readonly (string | undefined)[] | undefined
    read: () => Promise<readonly Made[] | undefined>
    isSame: (record: Made) => boolean
  },
): Promise<Made> {
  try {
    return (await creation).data
  } catch (failure) {
    const { former } = look
    // Without an answer to this either, the first failure is all that is known.
    const records = mayBeDone(failure) && former ? await look.read().catch(() => undefined) : undefined
    const made = records?.find((record) => !former?.includes(record.id) && look.isSame(record))
    if (!made) throw failure
    return made
  }
}
