import { renderI18nMessage } from '@/i18n/catalogs'
import {
  apiErrorCorrelation,
  apiErrorStatus,
  collectErrorRecords,
  type CorrelationIds,
  type ErrorArgs,
  parsePlatformError,
  type ParsedPlatformError,
  parseTavroError,
  readFault,
  readStatus,
  tavroCodeOf,
  UserFacingError,
} from './api-error'
import { isRecord } from '@/utils/records'
import { NoAnswerError } from './api-error-request'
import { isChunkLoadError } from './chunk-load-error'

export type ErrorMessageOptions = { prefixFallback?: boolean }
export type ResolvedApiError = CorrelationIds & { message: string; code?: string }

const clientStatusCodes: Record<number, string> = {
  400: 'http.bad_request',
  401: 'http.unauthorized',
  403: 'http.forbidden',
  404: 'http.not_found',
  405: 'http.method_not_allowed',
  409: 'http.conflict',
  413: 'http.payload_too_large',
  415: 'http.unsupported_media_type',
  422: 'http.unprocessable_entity',
  426: 'http.upgrade_required',
  429: 'http.too_many_requests',
}

const VALUE_REFUSALS = new Set([400, 409, 422])

/** Reasons with several wordings, and the argument that chooses between them. */
const REASON_SUBKEY_ARG: Record<string, string> = {
  PAYMENT_DECLINED: 'decline_reason',
  PAYMENT_PROVIDER_NOT_ALLOWED: 'constraint',
  SUBSCRIPTION_INVALID_ARGUMENT: 'reason',
}
const PROMOTION_MINIMUM = 'PROMOTION_CODE_MIN_SUBTOTAL_NOT_MET'
const UNRESOLVED_PLACEHOLDER = /\{[A-Za-z0-9_]+\}/
// Finds the parentheses around a missing argument, whose raw name must not show.
const UNFILLED_GROUP = /\s*\([^()]*\{[A-Za-z0-9_]+\}[^()]*\)|（[^（）]*\{[A-Za-z0-9_]+\}[^（）]*）/g

const errorText = (key: string, args?: ErrorArgs) => renderI18nMessage(`errors.${key}`, args)

/** Some languages end a text with a full stop, which must not stand before a colon. */
const withoutStop = (text: string) => text.replace(/[.。]$/, '')

/** The text to show for any failure. The empty text means: show nothing. */
export function resolveApiErrorMessage(
  failure: unknown,
  fallback: string,
  options: ErrorMessageOptions = {},
): string {
  const specific = pickApiFeedbackMessage(failure)
  const generic = specific ? undefined : (pickStatusMessage(failure) ?? pickStreamEventMessage(failure))
  if (generic === '') return ''
  const detail =
    specific ||
    (failure instanceof UserFacingError && failure.message.trim()) ||
    generic ||
    pickNetworkErrorMessage(failure)
  if (!detail) return fallback
  return options.prefixFallback ? `${withoutStop(fallback)}: ${detail}` : detail
}

/** What is wrong with the entered value, to be shown at its field. Empty when something else has failed. */
export const resolveValueRefusal = (failure: unknown, fallback: string) =>
  failure instanceof UserFacingError || VALUE_REFUSALS.has(apiErrorStatus(failure) ?? 0)
    ? resolveApiErrorMessage(failure, fallback)
    : ''

export function resolveApiError(
  failure: unknown,
  fallback: string,
  options?: ErrorMessageOptions,
): ResolvedApiError {
  return {
    message: resolveApiErrorMessage(failure, fallback, options),
    code: parseTavroError(failure)?.code,
    ...apiErrorCorrelation(failure),
  }
}

export const apiErrorFallbackMessage = () =>
  renderI18nMessage('common.requestFailed') || 'Request failed, please try again later'

function pickApiFeedbackMessage(failure: unknown): string {
  for (const record of collectErrorRecords(failure)) {
    const code = tavroCodeOf(record)
    if (!code) continue
    const text = withoutGaps(errorText(code, isRecord(record.args) ? (record.args as ErrorArgs) : undefined))
    if (text) return text
  }
  const reason = parsePlatformError(failure)
  return reason ? renderPlatformErrorMessage(reason) : ''
}

function pickStatusMessage(failure: unknown): string | undefined {
  for (const record of collectErrorRecords(failure)) {
    const status = readStatus(record)
    if (status === undefined || status < 400) continue
    if (status === 499) return ''
    return errorText(status >= 500 ? 'internal' : (clientStatusCodes[status] ?? 'http.bad_request'))
  }
  return undefined
}

function pickStreamEventMessage(failure: unknown): string | undefined {
  const event = collectErrorRecords(failure).find(
    ({ type, code }) => type === 'error' && typeof code === 'string' && code.trim(),
  )
  if (!event) return undefined
  return readFault(event) === 'canceled' ? '' : errorText('internal')
}

function pickNetworkErrorMessage(failure: unknown): string {
  if (failure instanceof NoAnswerError || isChunkLoadError(failure))
    return renderI18nMessage('common.networkError')
  if (failure instanceof DOMException && failure.name === 'TimeoutError')
    return renderI18nMessage('desktopConnection.errors.timeout')
  return ''
}

const isPresent = (value: unknown) =>
  typeof value === 'number' ? Number.isFinite(value) : typeof value === 'string' && value.trim() !== ''

function renderPlatformErrorMessage({ reason, args: given }: ParsedPlatformError): string {
  const args = { ...given }
  if (!isPresent(args.provider_name) && isPresent(args.provider_code)) {
    args.provider_name = String(args.provider_code).trim()
  }
  if (reason === PROMOTION_MINIMUM) {
    const text = isPresent(args.min_amount)
      ? errorText(`${reason}__WITH_AMOUNT`, { currency: '', ...args }).replace(/\s{2,}/g, ' ')
      : ''
    return text && !UNRESOLVED_PLACEHOLDER.test(text) ? text : errorText(reason)
  }
  const variant = normalizeSubkeyToken(args[REASON_SUBKEY_ARG[reason] ?? ''])
  const variantText = variant && errorText(`${reason}__${variant}`, args)
  if (variantText && !UNRESOLVED_PLACEHOLDER.test(variantText)) return variantText
  return withoutGaps(errorText(reason, args))
}

/** Removes parentheses with a missing argument. Empty when another one is missing, so that the next text is used. */
function withoutGaps(text: string): string {
  if (!UNRESOLVED_PLACEHOLDER.test(text)) return text
  const rest = text.replace(UNFILLED_GROUP, '').trim()
  return UNRESOLVED_PLACEHOLDER.test(rest) ? '' : rest
}

function normalizeSubkeyToken(value: unknown): string {
  if (typeof value !== 'string' && typeof value !== 'number') return ''
  return String(value)
    .trim()
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '')
}

/** An error to throw for a failed answer, whose body stays readable for the caller. */
export async function apiErrorFromResponse(response: Response, fallback: string): Promise<Error> {
  const body: unknown = await response
    .clone()
    .json()
    .catch(() => undefined)
  const error = new Error(resolveApiErrorMessage(body, fallback), { cause: body })
  return Object.assign(error, { ...apiErrorCorrelation({ body, response }), status: response.status })
}
