import { ref, watch } from 'vue'

/** True once the condition has held for so long; false as soon as it ends. */
export function useDelayed(condition: () => boolean, delayMs: number) {
  const isDue = ref(false)
  watch(
    condition,
    (holds, _, onCleanup) => {
      if (!holds) return void (isDue.value = false)
      const timer = setTimeout(() => (isDue.value = true), delayMs)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return isDue
}
