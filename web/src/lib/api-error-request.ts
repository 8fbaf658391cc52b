/** Links a failure to its request: tells whether there was an answer, and removes its toast at the next try. */
import { NO_ANSWER_HEADER } from '@shared/no-answer'
import { toast, toasts } from '@tavro/ui'
import { apiErrorCorrelation, collectErrorRecords } from './api-error'

/** A request that got no answer. Only the place that sends it can tell this from an error in our own code. */
export class NoAnswerError extends TypeError {
  override name = 'NoAnswerError'
  constructor(
    cause: TypeError,
    readonly request?: string,
  ) {
    super(cause.message, { cause })
  }
}

export const asNoAnswer = (failure: unknown, request?: string) =>
  failure instanceof TypeError ? new NoAnswerError(failure, request) : failure

/** The id of the latest refusal of each request, by "METHOD /path". */
const refusals = new Map<string, string>()

/** The request that was refused with one of these ids. A toast with this name goes when the request is made again. */
export const refusedRequest = (ids: readonly string[]) =>
  [...refusals].find(([, id]) => ids.includes(id))?.[0]

/** Like `refusedRequest`, for a request that got no answer at all. */
export const unansweredRequest = (failure: unknown) =>
  collectErrorRecords(failure).find((record) => record instanceof NoAnswerError)?.request

function takeBack(request: string) {
  refusals.delete(request)
  toast.dismiss(request)
}

export async function sendRequest(send: typeof fetch, ...[input, init]: Parameters<typeof fetch>) {
  const { method = 'GET', url } =
    input instanceof Request ? input : { method: init?.method, url: String(input) }
  // With files a request goes to an address of its own, but it is still the same one.
  const request = `${method} ${new URL(url, 'http://page').pathname.replace(/:upload$/, '')}`
  // A read is no new try of the user: many are repeated every few seconds.
  if (method !== 'GET') takeBack(request)
  const response = await send(input, init).catch((failure: unknown) => {
    throw asNoAnswer(failure, request)
  })
  if (response.headers.has(NO_ANSWER_HEADER)) {
    throw new NoAnswerError(new TypeError(await response.text()), request)
  }
  const { requestId, traceId } = apiErrorCorrelation(response)
  const id = requestId ?? traceId
  if (response.ok) takeBack(request)
  else if (id) refusals.set(request, id)
  return response
}

/** Removes the toasts of an expired sign-in, which mean nothing after the next one. */
export function dismissFailures() {
  for (const { id } of toasts.filter(({ variant }) => variant === 'error')) toast.dismiss(id)
}
