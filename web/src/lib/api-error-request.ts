/** What a failure owes to its request: whether there was an answer, and a toast that the next try takes away. */
import { toast, toasts } from '@tavro/ui'
import { apiErrorCorrelation } from './api-error'

/** A request that got no answer. Only the place that sends it can tell this from a slip in our own code. */
export class NoAnswerError extends TypeError {
  override name = 'NoAnswerError'
}

export const asNoAnswer = (failure: unknown) =>
  failure instanceof TypeError ? new NoAnswerError(failure.message, { cause: failure }) : failure

/** Refused requests, as "METHOD /path", by the id of their answer. */
const refused = new Map<string, string>()

/** The request whose answer had this id. A toast under this name leaves when the request is made again. */
export const refusedRequest = (id: string) => refused.get(id)

export async function sendRequest(send: typeof fetch, ...[input, init]: Parameters<typeof fetch>) {
  const { method = 'GET', url } =
    input instanceof Request ? input : { method: init?.method, url: String(input) }
  const name = `${method} ${new URL(url, 'http://page').pathname}`
  for (const [id, request] of refused) {
    if (request !== name) continue
    refused.delete(id)
    toast.dismiss(name)
  }
  const response = await send(input, init).catch((failure: unknown) => {
    throw asNoAnswer(failure)
  })
  if (!response.ok) {
    const { requestId, traceId } = apiErrorCorrelation(response)
    const id = requestId ?? traceId
    if (id) refused.set(id, name)
  }
  return response
}

/** Failures of an expired sign-in say nothing to somebody who has signed in again. */
export function dismissFailures() {
  for (const { id } of toasts.filter(({ variant }) => variant === 'error')) toast.dismiss(id)
}
