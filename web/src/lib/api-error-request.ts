import { NO_ANSWER_HEADER } from '@shared/no-answer'

/** A request that got no answer. Only the place that sends it can tell this from an error in our own code. */
export class NoAnswerError extends TypeError {
  override name = 'NoAnswerError'
}

export const asNoAnswer = (failure: unknown) =>
  failure instanceof TypeError ? new NoAnswerError(failure.message, { cause: failure }) : failure

export async function sendRequest(send: typeof fetch, ...request: Parameters<typeof fetch>) {
  const response = await send(...request).catch((failure: unknown) => {
    throw asNoAnswer(failure)
  })
  if (response.headers.has(NO_ANSWER_HEADER)) throw new NoAnswerError(await response.text())
  return response
}
