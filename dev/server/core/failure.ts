/**
 * A refusal that the caller shall see. `code` is a key of the catalogs' `errors` namespace: a dotted code on the
 * data plane, an upper-snake reason on the control plane; each plane writes it in its own form.
 */
export class Failure extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    readonly args: Record<string, unknown> = {},
    readonly fault: 'client' | 'server' | 'dependency' | 'canceled' = status < 500 ? 'client' : 'server',
  ) {
    super(`${status} ${code}`)
  }
}

export const invalidField = (field: PropertyKey) => new Failure(400, 'request.field_invalid', { field })

export type FailureForm = 'data' | 'control'

/** The body of a failed answer; the client never shows `message`. */
export function failureBody(failure: Failure, form: FailureForm, requestId: string) {
  const { status, code, args, fault } = failure
  const message = `refused with ${code}`
  return form === 'data'
    ? { code, args, message, status, fault, request_id: requestId }
    : { code: status, reason: code, message, metadata: { ...args, fault, request_id: requestId } }
}
