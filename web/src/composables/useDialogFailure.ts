import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { toastApiError } from '@/lib/api-error-toast'

/** Why a dialog's call failed, for the dialog to show. A toast tells it when the reader has gone elsewhere meanwhile. */
export function useDialogFailure(open: Readonly<Ref<boolean>>, fallback: () => string) {
  const failure = shallowRef<unknown>()
  let isGone = false
  onScopeDispose(() => (isGone = true))

  function clear() {
    failure.value = undefined
  }
  watch(open, clear)

  function report(error: unknown) {
    if (open.value && !isGone) failure.value = error
    else toastApiError(error, fallback())
  }

  return { failure, clear, report }
}
