import { onScopeDispose, shallowRef } from 'vue'
import { useStoredValue } from '@/utils/stored-value'

const DEFAULT_WIDTH_PX = 240
const MIN_WIDTH_PX = 200
const MAX_WIDTH_PX = 360

/** The column's width in a browser, where the person drags its edge. */
export function useColumnWidth() {
  const width = useStoredValue('settings-sidebar-width', {
    read: (text) => Number(text) || DEFAULT_WIDTH_PX,
    write: String,
  })
  const isResizing = shallowRef(false)
  let endResize = () => {}

  /** The handle keeps the pointer, so a drag goes on over frames and ends wherever the button is let go. */
  function startResize(event: PointerEvent, column: HTMLElement) {
    if (event.button !== 0) return
    event.preventDefault()
    endResize()
    const handle = event.currentTarget as HTMLElement
    const { left } = column.getBoundingClientRect()
    const drag = new AbortController()
    const bodyStyle = document.body.style
    const { cursor, userSelect } = bodyStyle
    Object.assign(bodyStyle, { cursor: 'col-resize', userSelect: 'none' })
    isResizing.value = true
    endResize = () => {
      drag.abort()
      Object.assign(bodyStyle, { cursor, userSelect })
      isResizing.value = false
      endResize = () => {}
    }
    const { signal } = drag
    const resize = ({ clientX }: PointerEvent) => {
      width.value = Math.min(MAX_WIDTH_PX, Math.max(MIN_WIDTH_PX, Math.round(clientX - left)))
    }
    handle.setPointerCapture(event.pointerId)
    handle.addEventListener('pointermove', resize, { signal })
    handle.addEventListener('lostpointercapture', () => endResize(), { signal })
  }

  onScopeDispose(() => endResize())
  return { width, isResizing, startResize }
}
