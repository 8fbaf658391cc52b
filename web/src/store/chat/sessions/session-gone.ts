import { isApiErrorCode } from '@/lib/api-error'

/** Whether a failure says that the session was deleted. A 404 alone doesn't: a gateway may have answered it. */
export const isSessionGone = (failure: unknown) => isApiErrorCode(failure, 'session.not_found')
