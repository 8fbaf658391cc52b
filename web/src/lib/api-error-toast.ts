import { toast, type ToastOptions, useClipboard } from '@tavro/ui'
import { renderI18nMessage } from '@/i18n/catalogs'
import { apiErrorCorrelation, apiErrorStatus } from './api-error'
import { refusedRequest, unansweredRequest } from './api-error-request'
import { resolveApiErrorMessage, unconfirmedTitle } from './api-error-text'

/**
 * Reports a failure that its screen doesn't show by itself: what has failed, and below it why. With an id to quote to
 * support, the toast offers to copy it, and stays until the same request is made again.
 */
export function toastApiError(failure: unknown, title: string, options: ToastOptions = {}): string {
  const reason = resolveApiErrorMessage(failure, title)
  if (!reason) return ''
  // An ended sign-in fails every open call, so its toast is about none of them.
  const isWhole = reason === title || options.description || apiErrorStatus(failure) === 401
  if (isWhole) return toast.error(reason, apiErrorToastOptions(failure, options))
  // A change without an answer may have been done.
  const isOpen = reason === renderI18nMessage('common.unansweredWrite')
  const heading = isOpen ? unconfirmedTitle(title) : title
  return toast.error(heading, apiErrorToastOptions(failure, { ...options, description: reason }))
}

function requestOf(failure: unknown) {
  const { requestId, traceId } = apiErrorCorrelation(failure)
  const id = requestId ?? traceId
  return id ? refusedRequest([id]) : unansweredRequest(failure)
}

export function apiErrorToastOptions(failure: unknown, options: ToastOptions = {}): ToastOptions {
  const { requestId, traceId } = apiErrorCorrelation(failure)
  const id = requestId ?? traceId
  if (!id) return { id: requestOf(failure), ...options }
  return {
    // When a sign-in ends, every open call fails: one toast says it for all.
    id: apiErrorStatus(failure) === 401 ? 'signed-out' : requestOf(failure),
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
  return {
    id: refusedRequest(copied),
    duration: 0,
    textAction: copyIdAction(label, copied.join('\n')),
  }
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
