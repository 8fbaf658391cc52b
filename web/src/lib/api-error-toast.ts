import { toast, type ToastOptions, useClipboard } from '@tavro/ui'
import { renderI18nMessage } from '@/i18n/catalogs'
import { apiErrorCorrelation, apiErrorStatus } from './api-error'
import { type ErrorMessageOptions, resolveApiErrorMessage } from './api-error-text'

/** The toast of an ended sign-in, which fails every open call: it says so once, for all of them. */
const SIGNED_OUT = 'signed-out'

export const dismissSignedOutToast = () => toast.dismiss(SIGNED_OUT)

/**
 * Reports a failure that its screen doesn't show by itself: what has failed, which `fallback` says, and why. With an id
 * to quote to support, the toast offers to copy it, and stays until it is closed.
 */
export function toastApiError(
  failure: unknown,
  fallback: string,
  messageOptions: ErrorMessageOptions = {},
  toastOptions: ToastOptions = {},
): string {
  const isSignedOut = apiErrorStatus(failure) === 401
  const text = resolveApiErrorMessage(failure, fallback, { prefixFallback: !isSignedOut, ...messageOptions })
  if (!text) return ''
  // The text is the id, so that equal failures replace each other.
  const id = isSignedOut ? SIGNED_OUT : text
  return toast.error(text, apiErrorToastOptions(failure, { id, ...toastOptions }))
}

export function apiErrorToastOptions(failure: unknown, options: ToastOptions = {}): ToastOptions {
  const { requestId, traceId } = apiErrorCorrelation(failure)
  const id = requestId ?? traceId
  if (!id) return options
  return {
    ...options,
    duration: 0,
    textAction: copyIdAction(labelIds(requestId ? 'request' : 'trace', [id]), id),
  }
}

/** One toast for several failures: every request id, and the trace ids of those without one. */
export function apiErrorBatchToastOptions(failures: unknown[]): ToastOptions {
  const ids = failures.map(apiErrorCorrelation)
  const requestIds = distinct(ids.map(({ requestId }) => requestId))
  const traceIds = distinct(ids.map(({ requestId, traceId }) => (requestId ? undefined : traceId)))
  if (requestIds.length + traceIds.length === 0) return {}
  const label = [labelIds('request', requestIds), labelIds('trace', traceIds)].filter(Boolean).join('; ')
  const copied = [...requestIds, ...traceIds]
  return { duration: 0, textAction: copyIdAction(label, copied.join('\n')) }
}

const distinct = (ids: (string | undefined)[]) => [...new Set(ids.filter((id) => id !== undefined))]

const labelIds = (kind: 'request' | 'trace', ids: string[]) =>
  ids.length > 0 ? `${renderI18nMessage(`common.${kind}Id`)}: ${ids.join(', ')}` : ''

function copyIdAction(label: string, value: string): NonNullable<ToastOptions['textAction']> {
  return {
    label,
    ariaLabel: `${renderI18nMessage('common.copyErrorId')}: ${value}`,
    successLabel: renderI18nMessage('common.copied'),
    failureLabel: renderI18nMessage('common.copyFailed'),
    onClick: () => useClipboard().copyText(value),
  }
}
