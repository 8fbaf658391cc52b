import { nextTick, watch, type WatchSource } from 'vue'
import { prefersReducedMotion } from '@/utils/environment'

const HEIGHT_EASING = 'cubic-bezier(0.32, 0.72, 0, 1)'
const DURATION_MS = 250

/** Eases a box to its new height when `cause` changes. A transition can't start from a natural height. */
export function useEasedHeight(box: () => Element | null | undefined, cause: WatchSource) {
  let running: Animation | undefined
  watch(cause, async () => {
    const from = box()?.getBoundingClientRect().height
    running?.cancel()
    await nextTick()
    const element = box()
    if (!from || !element || prefersReducedMotion()) return
    const to = element.getBoundingClientRect().height
    if (Math.abs(to - from) <= 1) return
    const frames = [from, to].map((height) => ({ height: `${height}px`, maxHeight: 'none' }))
    running = element.animate(frames, { duration: DURATION_MS, easing: HEIGHT_EASING })
  })
}
