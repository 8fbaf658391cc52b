import { onScopeDispose, type Ref, shallowRef } from 'vue'

/** Lets the user drag the right edge of a column. `resize` gets the width that the pointer asks for. */
export function useColumnResize(width: Readonly<Ref<number>>, resize: (width: number) => void) {
  const isResizing = shallowRef(false)
  let endResize = () => {}

  /** For the handle's pointerdown. The handle captures the pointer, so that the drag also goes on over frames. */
  function startResize(event: PointerEvent) {
    if (event.button !== 0) return
    event.preventDefault()
    endResize()
    const handle = event.currentTarget as HTMLElement
    const fromEdge = width.value - event.clientX
    const page = document.body.style
    const { cursor, userSelect } = page
    Object.assign(page, { cursor: 'col-resize', userSelect: 'none' })
    isResizing.value = true

    const drag = new AbortController()
    endResize = () => {
      endResize = () => {}
      drag.abort()
      Object.assign(page, { cursor, userSelect })
      isResizing.value = false
    }
    const { signal } = drag
    handle.setPointerCapture(event.pointerId)
    handle.addEventListener('pointermove', ({ clientX }) => resize(fromEdge + clientX), { signal })
    handle.addEventListener('lostpointercapture', () => endResize(), { signal })
  }

  onScopeDispose(() => endResize())
  return { isResizing, startResize }
}
