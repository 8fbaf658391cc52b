import { prefersReducedMotion } from '@/utils/environment'

/** After this long any smooth scroll has ended, even if the browser has not reported it. */
const LONGEST_LEG_MS = 2000
/** In a browser that doesn't report the end of a scroll, it has ended when nothing has moved for this long. */
const IDLE_MS = 150

export const lowestScrollTop = (root: HTMLElement) => Math.max(0, root.scrollHeight - root.clientHeight)

/**
 * Scrolls smoothly to a place that may move meanwhile: wherever a leg ends, the place is looked up again. `onFinish` is
 * called once, also when the returned function stops the scroll where it is.
 */
export function nativeScrollTo(root: HTMLElement, getTarget: () => number, onFinish: () => void): () => void {
  const isSmooth = !prefersReducedMotion()
  const reportsEnd = 'onscrollend' in window
  const place = () => Math.min(Math.max(getTarget(), 0), lowestScrollTop(root))
  let destination = place()
  let isFinished = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function finish() {
    if (isFinished) return
    isFinished = true
    clearTimeout(timer)
    root.removeEventListener('scrollend', check)
    root.removeEventListener('scroll', watchForEnd)
    onFinish()
  }

  function watchForEnd() {
    clearTimeout(timer)
    timer = setTimeout(check, reportsEnd ? LONGEST_LEG_MS : IDLE_MS)
  }

  function check() {
    if (isFinished) return
    const next = place()
    const hasMoved = Math.abs(next - destination) >= 1 && Math.abs(next - root.scrollTop) >= 1
    destination = next
    if (isSmooth && hasMoved) startLeg()
    else finish()
  }

  function startLeg() {
    root.scrollTo({ top: destination, behavior: isSmooth ? 'smooth' : 'instant' })
    watchForEnd()
  }

  if (reportsEnd) root.addEventListener('scrollend', check, { passive: true })
  else root.addEventListener('scroll', watchForEnd, { passive: true })
  startLeg()
  if (!isSmooth || Math.abs(root.scrollTop - destination) < 1) queueMicrotask(check)

  return () => {
    if (isFinished) return
    root.scrollTo({ top: root.scrollTop, behavior: 'instant' })
    finish()
  }
}
