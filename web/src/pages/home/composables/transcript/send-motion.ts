/** What moves when a message is sent: its turn slides up into place, and the composer of a new chat down to its dock. */
import { nextTick, onScopeDispose, type Ref, watch } from 'vue'
import { prefersReducedMotion } from '@/utils/environment'
import { createGeneration } from '@/utils/generation'

export const CHAT_SEND_MOTION = { duration: 400, easing: 'cubic-bezier(0.16, 1, 0.3, 1)' }

/** Moves an element from the transform `from` to its place. Returns a function that ends the motion early. */
function glideFrom(element: HTMLElement, from: string, onFinish: () => void = () => {}): () => void {
  const motion = element.animate({ transform: [from, 'none'] }, CHAT_SEND_MOTION)
  let hasEnded = false
  function end() {
    if (hasEnded) return
    hasEnded = true
    motion.cancel()
    onFinish()
  }
  motion.onfinish = end
  return end
}

/** Only what is in the turn moves: the turn itself keeps the room that was made for the reply. */
export function animateTurnEntrance(turn: HTMLElement, fromY: number, onFinish: () => void): () => void {
  const content = turn.querySelector<HTMLElement>('[data-turn-motion]')
  if (!content || fromY <= 0 || prefersReducedMotion()) {
    onFinish()
    return () => {}
  }
  const { overflow } = turn.style
  turn.style.overflow = 'clip'
  return glideFrom(content, `translateY(${fromY}px)`, () => {
    turn.style.overflow = overflow
    onFinish()
  })
}

/** Takes the composer from the middle of an empty chat to the bottom of one that has begun. */
export function useComposerPlacementMotion(
  element: Readonly<Ref<HTMLElement | null>>,
  isWelcome: () => boolean,
  mayLeaveWelcome: () => boolean = () => true,
) {
  const motions = createGeneration()
  let stop = () => {}
  onScopeDispose(() => stop())

  watch(isWelcome, async (isEntering) => {
    const isCurrent = motions.supersede()
    stop()
    const placed = element.value
    if (isEntering || !placed || !mayLeaveWelcome() || prefersReducedMotion()) return
    const before = placed.getBoundingClientRect()
    await nextTick()
    if (!isCurrent() || element.value !== placed) return
    const after = placed.getBoundingClientRect()
    const x = before.left + before.width / 2 - after.left - after.width / 2
    const y = before.top - after.top
    if (x || y) stop = glideFrom(placed, `translate(${x}px, ${y}px)`)
  })
}
