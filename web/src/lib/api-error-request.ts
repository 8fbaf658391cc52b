/**
 * Sends every request. A change whose answer is lost goes out once more, so that no caller has to think of it. Each
 * failure is linked to its request, and its toast goes at the next try.
 */
import { NO_ANSWER_HEADER } from '@shared/no-answer'
import { toast, toasts } from '@tavro/ui'
import { apiErrorCorrelation, collectErrorRecords, parsePlatformError, parseTavroError } from './api-error'

/** A request that got no answer. Only the place that sends it can tell this from an error in our own code. */
export class NoAnswerError extends TypeError {
  override name = 'NoAnswerError'
  constructor(
    cause: TypeError,
    readonly request?: string,
    /** Set if something in between answered in place of the server. */
    readonly gatewayStatus?: number,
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

/** Answers of something in between, which doesn't know what the server has done. The server's own have a code. */
async function isFromGateway(response: Response) {
  if (![408, 502, 504].includes(response.status)) return false
  const body: unknown = await response
    .clone()
    .json()
    .catch(() => undefined)
  return !parseTavroError(body) && !parsePlatformError(body)
}

async function sendOnce(request: string, call: () => Promise<Response>) {
  const response = await call().catch((failure: unknown) => {
    throw asNoAnswer(failure, request)
  })
  // A failed read says the same either way, and its caller may tell by the status whether to wait.
  const isRead = request.startsWith('GET ')
  if (response.headers.has(NO_ANSWER_HEADER) || (!isRead && (await isFromGateway(response))))
    throw new NoAnswerError(new TypeError(await response.text()), request, response.status)
  return response
}

/**
 * A second one does no more than the first, since all of these set values or delete. The exceptions restart a computer,
 * and are refused to the one who has just given the team away.
 */
const isRepeatable = (request: string) =>
  /^(PUT|PATCH|DELETE) /.test(request) && !/\/container\/metrics$|\/teams\/[^/]+\/owner$/.test(request)

/** The latest of the changes under way, by "METHOD /path". An earlier one must not cover it. */
const latest = new Map<string, symbol>()

async function sendChange(request: string, call: () => Promise<Response>) {
  const id = Symbol(request)
  latest.set(request, id)
  try {
    return await sendOnce(request, call)
  } catch (failure) {
    if (!(failure instanceof NoAnswerError) || latest.get(request) !== id) throw failure
    const response = await sendOnce(request, call)
    // It may conflict with what the first try has done.
    if (response.status === 409) throw failure
    return response
  } finally {
    if (latest.get(request) === id) latest.delete(request)
  }
}

export async function sendRequest(send: typeof fetch, ...[input, init]: Parameters<typeof fetch>) {
  const { method = 'GET', url } =
    input instanceof Request ? input : { method: init?.method, url: String(input) }
  // With files a request goes to an address of its own, but it is still the same one.
  const request = `${method} ${new URL(url, 'http://page').pathname.replace(/:upload$/, '')}`
  // A read is no new try of the user: many are repeated every few seconds.
  if (method !== 'GET') takeBack(request)
  const isRepeated = isRepeatable(request)
  // A request can be sent only once, so each try gets one of its own.
  const isCopied = isRepeated && input instanceof Request
  const body = isCopied && input.body ? await input.arrayBuffer() : undefined
  const call = () => send(isCopied ? new Request(input, { method, body }) : input, init)
  const response = await (isRepeated ? sendChange(request, call) : sendOnce(request, call))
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
