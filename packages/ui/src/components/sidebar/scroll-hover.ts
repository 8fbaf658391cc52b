const ENTRY = '[data-settings-nav-item]'
const MARK = 'data-pointer-hover'

/**
 * Marks the navigation entry below the pointer, also while the list moves under a pointer that rests: the browser
 * itself notices that only after the scrolling.
 */
export function createScrollHover() {
  let pointer: { x: number; y: number } | undefined
  let marked: Element | undefined
  let frame = 0

  function mark(entry: Element | undefined) {
    if (entry === marked) return
    marked?.removeAttribute(MARK)
    entry?.setAttribute(MARK, '')
    marked = entry
  }

  function markBelowPointer(scope: Element) {
    const hit = pointer && scope.ownerDocument.elementFromPoint(pointer.x, pointer.y)?.closest(ENTRY)
    mark(hit && scope.contains(hit) ? hit : undefined)
  }

  return {
    pointerMove(event: PointerEvent) {
      pointer = { x: event.clientX, y: event.clientY }
      markBelowPointer(event.currentTarget as Element)
    },
    pointerLeave() {
      pointer = undefined
      mark(undefined)
    },
    scroll(event: Event) {
      // Read now, since the event has lost its target when the frame comes.
      const scope = event.currentTarget as Element
      frame ||= requestAnimationFrame(() => {
        frame = 0
        markBelowPointer(scope)
      })
    },
    dispose() {
      cancelAnimationFrame(frame)
      frame = 0
      mark(undefined)
    },
  }
}
