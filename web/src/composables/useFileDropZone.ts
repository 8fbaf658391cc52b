/** An area that takes files dragged in from the computer. Of areas inside each other, the innermost takes them. */
import { useEventListener } from '@vueuse/core'
import { onScopeDispose, readonly, shallowRef } from 'vue'

/** In pixels of the window. */
export type DropZoneBounds = Readonly<Record<'left' | 'top' | 'width' | 'height', number>>

export interface FileDropZoneOptions {
  /** Called anew for each event. */
  disabled?: () => boolean
  onDrop: (transfer: DataTransfer) => void
  /** The element that the overlay covers, if not the area itself. */
  measureTarget?: () => HTMLElement | null | undefined
}

/** Keeps the overlay while the drag crosses a gap or an inner element, so that it doesn't flicker. */
const EXIT_DELAY_MS = 80

/** Ends the drag in the zone that has it. */
let releaseClaimant: (() => void) | undefined

const carriesFiles = ({ dataTransfer }: DragEvent) => Boolean(dataTransfer?.types.includes('Files'))

export function useFileDropZone({ disabled = () => false, onDrop, measureTarget }: FileDropZoneOptions) {
  const active = shallowRef(false)
  const bounds = shallowRef<DropZoneBounds>()
  let exit: ReturnType<typeof setTimeout> | undefined

  function release() {
    clearTimeout(exit)
    active.value = false
    if (releaseClaimant === release) releaseClaimant = undefined
  }

  function releaseSoon() {
    clearTimeout(exit)
    exit = setTimeout(release, EXIT_DELAY_MS)
  }

  function claim(event: DragEvent): boolean {
    if (!carriesFiles(event) || disabled()) return false
    clearTimeout(exit)
    if (releaseClaimant !== release) releaseClaimant?.()
    releaseClaimant = release
    event.preventDefault()
    event.stopPropagation()
    measure(measureTarget?.() ?? (event.currentTarget as HTMLElement))
    active.value = true
    return true
  }

  /** Dragover fires all the time, so the overlay is drawn again only when its place has changed. */
  function measure(element: HTMLElement) {
    const { left, top, width, height } = element.getBoundingClientRect()
    const old = bounds.value
    const isSame = old?.left === left && old.top === top && old.width === width && old.height === height
    if (!isSame) bounds.value = { left, top, width, height }
  }

  const handlers = {
    dragenter: (event: DragEvent) => void claim(event),
    dragover(event: DragEvent) {
      if (claim(event)) event.dataTransfer!.dropEffect = 'copy'
    },
    dragleave({ currentTarget, relatedTarget }: DragEvent) {
      if (!(currentTarget as Node).contains(relatedTarget as Node | null)) releaseSoon()
    },
    drop(event: DragEvent) {
      if (!carriesFiles(event)) return
      // Otherwise the browser opens the file in place of the page.
      event.preventDefault()
      release()
      if (disabled()) return
      event.stopPropagation()
      onDrop(event.dataTransfer!)
    },
  }

  // An inner zone stops the drop before it reaches the handler above.
  useEventListener(document, 'drop', release, { capture: true })
  useEventListener(document, 'dragleave', ({ relatedTarget }) => {
    const leftWindow = relatedTarget === null
    if (leftWindow) releaseSoon()
  })
  onScopeDispose(release)

  return { active: readonly(active), bounds: readonly(bounds), handlers }
}
