/**
 * One gesture of the pointer, watched on the window, so that it goes on wherever the pointer is. Only one runs at
 * a time.
 */
import { swallowClickOfRelease, swallowNextClick } from './swallow-click'

/** How a gesture ended: by the release, by the user, or by something else that happened. */
export type PointerSessionEnd = 'up' | 'user-cancel' | 'programmatic'

export interface PointerSessionOptions {
  event: PointerEvent
  /** How far the pointer travels before the press becomes a drag. */
  thresholdPx: number
  /** The element that captures the pointer, so that no frame under it swallows its moves. */
  captureEl?: HTMLElement
  suppressClickAfterDrag?: boolean
  onStart?: () => void
  onMove: (event: PointerEvent) => void
  onUp?: (event: PointerEvent) => void
  /** Not called for a press that never became a drag. */
  onEnd: (reason: PointerSessionEnd) => void
}

const PRIMARY_BUTTON = 1

/** Whether the press came with the primary button and no modifier key. */
export const isPlainPress = ({ button, ctrlKey, metaKey, shiftKey, altKey }: PointerEvent) =>
  button === 0 && !ctrlKey && !metaKey && !shiftKey && !altKey

let activeGestureCancel: (() => void) | null = null

export function cancelActiveWorkbenchDrag() {
  activeGestureCancel?.()
}

/** Returns a function that cancels the gesture. */
export function startPointerSession(options: PointerSessionOptions): () => void {
  const { event: press, thresholdPx, captureEl, onStart, onMove, onUp, onEnd } = options
  cancelActiveWorkbenchDrag()

  const listeners = new AbortController()
  const isPressed = (event: PointerEvent) => (event.buttons & PRIMARY_BUTTON) !== 0
  const trackPrimaryButton = isPressed(press)
  let hasStarted = thresholdPx === 0

  function finish(reason: PointerSessionEnd) {
    if (listeners.signal.aborted) return
    listeners.abort()
    if (captureEl?.hasPointerCapture(press.pointerId)) captureEl.releasePointerCapture(press.pointerId)
    if (activeGestureCancel === cancel) activeGestureCancel = null
    if (!hasStarted) return
    onEnd(reason)
    if (!options.suppressClickAfterDrag) return
    if (reason === 'up') swallowNextClick()
    else if (reason === 'user-cancel') swallowClickOfRelease(press.pointerId)
  }
  const cancel = () => finish('programmatic')

  function move(event: PointerEvent) {
    if (trackPrimaryButton && !isPressed(event)) return cancel() // released where no event reached us
    if (!hasStarted) {
      const travelled = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY)
      if (travelled < thresholdPx) return
      hasStarted = true
      onStart?.()
    }
    event.preventDefault()
    onMove(event)
  }

  function release(event: PointerEvent) {
    if (hasStarted) onUp?.(event)
    finish('up')
  }

  function giveUpForMenu(event: MouseEvent) {
    if (hasStarted) event.preventDefault()
    finish('user-cancel')
  }

  function giveUpOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    finish('user-cancel')
  }

  if (captureEl) capturePointer(captureEl, press.pointerId)
  if (hasStarted) onStart?.()
  activeGestureCancel = cancel

  const ofPointer = (handle: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === press.pointerId) handle(event)
  }
  const { signal } = listeners
  const first = { capture: true, signal }
  captureEl?.addEventListener('lostpointercapture', ofPointer(cancel), { signal })
  window.addEventListener('pointermove', ofPointer(move), first)
  window.addEventListener('pointerup', ofPointer(release), first)
  window.addEventListener('pointercancel', ofPointer(cancel), first)
  window.addEventListener('contextmenu', giveUpForMenu, first)
  window.addEventListener('keydown', giveUpOnEscape, first)
  window.addEventListener('blur', cancel, { signal })
  return cancel
}

export function capturePointer(element: Element, pointerId: number) {
  try {
    element.setPointerCapture(pointerId)
  } catch {
    // The pointer is gone already, which the window's listeners notice.
  }
}
