/** Moves the rows and dots of sessions that need attention in and out. Without motion they change at once. */
import { prefersReducedMotion } from './environment'

export const EASE = 'cubic-bezier(0.22, 1, 0.36, 1)'
export const ENTER_MS = 340
export const LEAVE_MS = 240
export const STAGGER_MS = 80
export const DROP = '-0.625rem'
const LIFT = '-0.3125rem'

export const canAnimate = (element: Element) =>
  typeof element.animate === 'function' && !prefersReducedMotion()

let batch = 0
let batchEnds = false

/** The delay of a row: rows that arrive in one update start one after the other. */
export function nextStagger(): number {
  if (!batchEnds) {
    batchEnds = true
    queueMicrotask(() => {
      batch = 0
      batchEnds = false
    })
  }
  return STAGGER_MS * batch++
}

/** Lets the tint layer of a row light up and fade. */
export function flashRow(tint: Element) {
  if (canAnimate(tint)) tint.animate({ opacity: [1, 0] }, { duration: 1400, easing: 'ease-out' })
}

/** Animates a count that changed. */
export function bounce(element: Element) {
  if (canAnimate(element)) element.animate({ scale: [1, 1.3, 1] }, { duration: 320, easing: 'ease-out' })
}

/** Animates the dot of a session that has just begun to need attention. */
export function popDot(dot: Element) {
  if (!canAnimate(dot)) return
  dot.animate([{ scale: 0.2 }, { scale: 1.15, offset: 0.55 }, { scale: 1 }], {
    duration: 360,
    easing: 'ease-out',
  })
  const halo = { opacity: [0.5, 0], scale: [1, 3] }
  dot.animate(halo, { duration: 900, delay: 120, easing: EASE, fill: 'backwards', pseudoElement: '::after' })
}

const hidden = (offset: string): Keyframe => ({
  height: '0px',
  opacity: 0,
  transform: `translateY(${offset})`,
  overflow: 'clip',
})
const shown = (row: HTMLElement): Keyframe => ({
  height: `${row.offsetHeight}px`,
  opacity: 1,
  transform: 'none',
  overflow: 'clip',
})

/** Resolves when the movement has ended, or was cut short. */
async function moveRow(row: HTMLElement, from: Keyframe, to: Keyframe, timing: KeyframeAnimationOptions) {
  const animation = row.animate([from, to], { easing: EASE, ...timing })
  await animation.finished.catch(() => {})
  return animation
}

/** Animates a row that arrives while the user looks on. */
export async function enterRow(element: Element, done: () => void) {
  if (canAnimate(element)) {
    const row = element as HTMLElement
    const timing = { duration: ENTER_MS, delay: nextStagger(), fill: 'backwards' } as const
    await moveRow(row, hidden(DROP), shown(row), timing)
  }
  done()
}

/** Animates a row that the user uncovers by opening a list. */
export async function revealRow(element: Element, done: () => void) {
  if (canAnimate(element)) {
    const row = element as HTMLElement
    await moveRow(row, hidden(LIFT), shown(row), { duration: LEAVE_MS })
  }
  done()
}

export async function leaveRow(element: Element, done: () => void) {
  if (!canAnimate(element)) return done()
  const row = element as HTMLElement
  const timing = { duration: LEAVE_MS, fill: 'forwards' } as const
  const animation = await moveRow(row, shown(row), hidden(LIFT), timing)
  done()
  // Give a row that is only hidden its height back, for when it is shown again.
  animation.cancel()
}
