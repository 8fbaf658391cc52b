import { computed, type MaybeRefOrGetter, onScopeDispose, shallowRef, toValue } from 'vue'
import { i18n } from '@/i18n'
import { type ErrorMessageOptions, resolveApiError, type ResolvedApiError } from '@/lib/api-error-text'
import { toastApiError } from '@/lib/api-error-toast'

/** A getter gives the text in the language that is set when the failure is shown. */
type Text = MaybeRefOrGetter<string>

/** A failure that a form shows in place: its text, and the ids to quote to support. */
export function useApiErrorState() {
  const describe = shallowRef<() => ResolvedApiError>(() => ({ message: '' }))
  const error = computed(() => {
    // Depend on the locale: the texts of failures are read from the catalog itself, which is not reactive.
    void i18n.global.locale.value
    return describe.value()
  })
  return {
    error,
    /** Setting a text drops the ids of the earlier failure; an empty text clears the failure. */
    message: computed<string, Text>({
      get: () => error.value.message,
      set: (message) => {
        describe.value = () => ({ message: toValue(message) })
      },
    }),
    setError(cause: unknown, fallback: Text, options?: ErrorMessageOptions) {
      describe.value = () => resolveApiError(cause, toValue(fallback), options)
    },
    /** Shows the caller's own wording with the ids of the failure. */
    setErrorMessage(cause: unknown, message: Text) {
      describe.value = () => ({ ...resolveApiError(cause, ''), message: toValue(message) })
    },
  }
}

/** The same for what a form sends. If the form has been closed meanwhile, a toast tells of the failure. */
export function useFormError(isOpen: () => boolean = () => true) {
  const state = useApiErrorState()
  let isGone = false
  onScopeDispose(() => (isGone = true))
  return {
    ...state,
    reportError(cause: unknown, title: () => string) {
      if (isGone || !isOpen()) toastApiError(cause, title())
      else state.setError(cause, title)
    },
  }
}
