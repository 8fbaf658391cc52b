import { computed, shallowRef } from 'vue'
import { type ErrorMessageOptions, resolveApiError, type ResolvedApiError } from '@/lib/api-error-text'

/** A failure that a form shows in place: its text, and the ids to quote to support. */
export function useApiErrorState() {
  const error = shallowRef<ResolvedApiError>({ message: '' })
  return {
    error,
    /** A text of its own takes the ids of the earlier failure away; the empty text clears it. */
    message: computed({
      get: () => error.value.message,
      set: (message) => {
        error.value = { message }
      },
    }),
    setError(cause: unknown, fallback: string, options?: ErrorMessageOptions) {
      error.value = resolveApiError(cause, fallback, options)
    },
    /** For callers that chose their own wording. */
    setErrorMessage(cause: unknown, message: string) {
      error.value = { ...resolveApiError(cause, message), message }
    },
  }
}
