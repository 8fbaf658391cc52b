/** How the wizard's steps come and go. ONBOARDING_SPEED retimes all of it but the intro. */
import { onMounted, onScopeDispose, ref } from 'vue'

const ONBOARDING_SPEED = 1.25
const scale = (ms: number) => Math.round(ms / ONBOARDING_SPEED)

export const EXIT_MS = scale(175)
export const ENTER_MS = scale(350)
export const INTRO_MS = 500

export const durationStyle = (ms: number) => ({ transitionDuration: `${ms}ms` })
export const introMotionStyle = (duration: number, base = 0) => ({
  ...durationStyle(duration),
  ...(base > 0 && { transitionDelay: `${base}ms` }),
})
export const motionStyle = (duration: number, base = 0) => introMotionStyle(duration, scale(base))

/** Attributes for content that slides into place when its step becomes visible, after a stagger of `base`. */
export const entering = (visible: boolean, base = 0) => ({
  class: ['transition-[opacity,translate] ease-out', !visible && '-translate-y-3 opacity-0'],
  style: motionStyle(ENTER_MS, base),
})

/** Two frames: the first one draws the state from which a transition starts. */
const nextFrame = (action: () => void) => requestAnimationFrame(() => requestAnimationFrame(action))

export function useStepTransition() {
  const visible = ref(false)
  const exiting = ref(false)
  let exit: ReturnType<typeof setTimeout> | undefined
  let isGone = false

  onMounted(() =>
    nextFrame(() => {
      visible.value = true
    }),
  )
  onScopeDispose(() => {
    isGone = true
    clearTimeout(exit)
  })

  /** Only the first call counts: a double click must not skip a step. */
  function leave(action: () => void) {
    if (exiting.value || isGone) return
    exiting.value = true
    exit = setTimeout(action, EXIT_MS)
  }

  return { visible, exiting, leave }
}
