import { readonly, ref, watch } from 'vue'

/** A call that is over sooner would only flicker. */
const RUNNING_SHIMMER_DELAY_MS = 250

/** Whether a tool call has been at work long enough to show it. */
export function useRunningShimmer(isDone: () => boolean) {
  const isRunning = ref(false)
  watch(
    isDone,
    (done, _, onCleanup) => {
      isRunning.value = false
      if (done) return
      const timer = setTimeout(() => (isRunning.value = true), RUNNING_SHIMMER_DELAY_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return { isRunning: readonly(isRunning) }
}
