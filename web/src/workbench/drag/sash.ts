import { isPlainPress, startPointerSession } from './pointer-session'

export interface SashDragOptions {
  event: PointerEvent
  captureEl: HTMLElement
  onStart: () => void
  onMove: (event: PointerEvent) => void
  onEnd: () => void
}

/** Starts the drag of a sash. Returns a function that cancels it, or null for a press that starts none. */
export function startWorkbenchSashPointerDrag(options: SashDragOptions): (() => void) | null {
  const { event, onEnd } = options
  if (!isPlainPress(event)) return null
  event.preventDefault()
  event.stopPropagation()
  return startPointerSession({ ...options, thresholdPx: 0, onEnd: () => onEnd() })
}
