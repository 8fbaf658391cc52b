/** Multipart uploads that report their progress, which the other requests of the page can't. */
import { NO_ANSWER_HEADER } from '@shared/no-answer'
import { parsedOrText } from '@/utils/records'
import { getCurrentTeamId, sdkApiUrl } from './api-client'
import { apiErrorCorrelation } from './api-error'
import { resolveApiErrorMessage } from './api-error-text'

export type UploadProgress = {
  loaded: number
  /** 0 when the browser can't tell. */
  total: number
  /**
   * A whole number, and 0 as long as the total is unknown.
   */
  percent: number
}

export type UploadOptions = {
  /** The path below the data-plane base. */
  url: string
  formData: FormData
  onProgress?: (progress: UploadProgress) => void
  signal?: AbortSignal
  idempotencyKey?: string
}

/**
 * Resolves with the parsed body of a 2xx answer, with its text if it can't be parsed, or with
 * undefined if it is empty. Other statuses reject with the error from uploadError.
 */
export function uploadWithProgress({
  url,
  formData,
  onProgress,
  signal,
  idempotencyKey,
}: UploadOptions): Promise<unknown> {
  return new Promise((resolve, reject) => {
    // Returns a handler instead of rejecting at once, so it can be assigned to request events.
    // Direct uses need the second pair of parentheses.
    const fail = (message: string) => () => reject(new Error(message))
    // An already aborted signal fires no further event, so the listener added below would never
    // hear of it.
    if (signal?.aborted) return fail('Upload aborted')()

    const request = new XMLHttpRequest()
    request.open('POST', sdkApiUrl({ url }))
    // Sends cookies also when the data plane has another origin.
    request.withCredentials = true
    const teamId = getCurrentTeamId()
    if (teamId) request.setRequestHeader('X-Team-ID', teamId)
    if (idempotencyKey) request.setRequestHeader('Idempotency-Key', idempotencyKey)

    // Listen only on request: with a listener, a browser first asks the server whether the upload may come from here.
    if (onProgress) {
      request.upload.onprogress = ({ loaded, total: size, lengthComputable }) => {
        const total = lengthComputable ? size : 0
        onProgress({ loaded, total, percent: total > 0 ? Math.round((loaded / total) * 100) : 0 })
      }
    }
    request.onload = () => {
      // This header marks an answer that counts as none, whatever its status, so it is looked at
      // before the status and body.
      if (request.getResponseHeader(NO_ANSWER_HEADER)) return fail('Network error')()
      const body = request.responseText ? parsedOrText(request.responseText) : undefined
      if (request.status >= 200 && request.status < 300) resolve(body)
      else reject(uploadError(request, body))
    }
    request.onerror = fail('Network error')
    request.onabort = fail('Upload aborted')

    const abort = () => request.abort()
    signal?.addEventListener('abort', abort, { once: true })
    // Runs after success, failure and abort alike. Without it, a signal that outlives the upload
    // would hold on to the finished request.
    request.onloadend = () => signal?.removeEventListener('abort', abort)
    request.send(formData)
  })
}

function uploadError(request: XMLHttpRequest, body: unknown): Error {
  const { status } = request
  const headers = new Headers()
  // getResponseHeader gives null for a missing header, which Headers would store as the text
  // `null`.
  for (const name of ['X-Request-ID', 'X-Trace-ID']) headers.set(name, request.getResponseHeader(name) ?? '')
  const message = resolveApiErrorMessage(body, `Request failed with status ${status}`)
  // The status comes last, so it replaces one that the correlation fields might bring. The body
  // stays readable as the error's cause.
  return Object.assign(new Error(message, { cause: body }), {
    ...apiErrorCorrelation({ body, headers }),
    status,
  })
}
