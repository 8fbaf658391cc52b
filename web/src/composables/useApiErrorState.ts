import { computed, type MaybeRefOrGetter, shallowRef, toValue } from 'vue'
import { i18n } from '@/i18n'
import { type ErrorMessageOptions, resolveApiError, type ResolvedApiError } from '@/lib/api-error-text'

/** A getter is read in the language of the moment in which the failure is shown. */
type Text = MaybeRefOrGetter<string>

/** A failure that a form shows in place: its text, and the ids to quote to support. */
export function useApiErrorState() {
  const describe = shallowRef<() => ResolvedApiError>(() => ({ message: '' }))
  const error = computed(() => {
    // The texts of failures are read from the catalog itself, which tells of no change.
    void i18n.global.locale.value
    return describe.value()
  })
  return {
    error,
    /** A text of its own takes the ids of the earlier failure away; the empty text clears it. */
    message: computed<string, Text>({
      get: () => error.value.message,
      set: (message) => {
        describe.value = () => ({ message: toValue(message) })
      },
    }),
    setError(cause: unknown, fallback: Text, options?: ErrorMessageOptions) {
      describe.value = () => resolveApiError(cause, toValue(fallback), options)
    },
    /** For callers that chose their own wording. */
    setErrorMessage(cause: unknown, message: Text) {
      describe.value = () => ({ ...resolveApiError(cause, ''), message: toValue(message) })
    },
  }
}
