import { onBeforeUnmount, onMounted, readonly, ref } from 'vue'

/**
 * Counts from 0 to `last`, one step after each paint. A screen that mounts its heavy parts in such steps, while it fades
 * in, opens without one long task.
 */
export function useMountSteps(last: number) {
  const step = ref(0)
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function stepAfterPaint() {
    // A timer that is set in a frame fires once that frame is painted.
    frame = requestAnimationFrame(() => (timer = setTimeout(takeStep)))
  }
  function takeStep() {
    step.value++
    if (step.value < last) stepAfterPaint()
  }

  onMounted(stepAfterPaint)
  onBeforeUnmount(() => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  })
  return readonly(step)
}
