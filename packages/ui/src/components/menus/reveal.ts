import { onScopeDispose, ref, toValue, watch, type MaybeRefOrGetter } from 'vue'

/** True from the second frame after `ready`: the placement has been drawn by then, and motion may begin. */
export function useRevealed(ready: MaybeRefOrGetter<boolean>) {
  const revealed = ref(false)
  let frame = 0

  watch(
    () => toValue(ready),
    (isReady) => {
      cancelAnimationFrame(frame)
      revealed.value = false
      if (!isReady) return
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(() => {
          revealed.value = true
        })
      })
    },
    { immediate: true },
  )
  onScopeDispose(() => cancelAnimationFrame(frame))

  return revealed
}
