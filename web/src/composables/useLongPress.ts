import { onScopeDispose } from 'vue'

const HOLD_MS = 500
/** A finger that moves further is scrolling. */
const MOVE_TOLERANCE_PX = 10

/** Listeners for the element on which a finger may rest to open a menu. */
export function useLongPress(onLongPress: (at: PointerEvent) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let start = { x: 0, y: 0 }

  function cancel() {
    clearTimeout(timer)
    timer = undefined
  }
  onScopeDispose(cancel)

  return {
    pointerdown(event: PointerEvent) {
      if (event.pointerType === 'mouse' || !event.isPrimary) return
      cancel()
      start = { x: event.clientX, y: event.clientY }
      timer = setTimeout(() => {
        timer = undefined
        onLongPress(event)
      }, HOLD_MS)
    },
    pointermove({ clientX, clientY }: PointerEvent) {
      if (Math.hypot(clientX - start.x, clientY - start.y) > MOVE_TOLERANCE_PX) cancel()
    },
    pointerup: cancel,
    pointercancel: cancel,
    /** Some systems open a menu of their own on a long press. */
    contextmenu: (event: Event) => event.preventDefault(),
  }
}
