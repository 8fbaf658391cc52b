import { computed, shallowRef } from 'vue'
import { toastApiError } from '@/lib/api-error-toast'
import type { SessionSummary } from '@/store/chat/types'

/** A dialog about one session. It stays open until its action has succeeded, and reports a failure. */
export function useSessionDialog(
  act: (session: SessionSummary) => Promise<unknown>,
  failureText: () => string,
) {
  const open = shallowRef(false)
  const session = shallowRef<SessionSummary>()
  const running = shallowRef<SessionSummary>()

  async function confirm() {
    const target = session.value
    if (!target || running.value) return
    running.value = target
    try {
      await act(target)
      // Closed and opened for another session meanwhile, the dialog is none of our business.
      if (session.value !== target) return
      open.value = false
      session.value = undefined
    } catch (failure) {
      toastApiError(failure, failureText())
    } finally {
      running.value = undefined
    }
  }

  return {
    open,
    isRunning: computed(() => running.value !== undefined),
    show(next: SessionSummary) {
      session.value = next
      open.value = true
    },
    confirm,
  }
}
