/*
 * Guards a write with a flag that callers can show: a call made while another runs is dropped, not
 * queued, and a failure ends in a toast instead of a rejection.
 */
import { ref } from 'vue'
import { toastApiError } from '@/lib/api-error-toast'

/** Runs one write at a time, and reports its failure. */
export function useMemoryAction() {
  const isRunning = ref(false)

  async function run(failureText: string, write: () => Promise<void>) {
    if (isRunning.value) return
    isRunning.value = true
    try {
      await write()
    } catch (failure) {
      console.error('[memory] a change failed', failure)
      toastApiError(failure, failureText)
    } finally {
      isRunning.value = false
    }
  }

  return { isRunning, run }
}
