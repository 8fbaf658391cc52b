import { useTimeoutFn } from '@vueuse/core'
import { shallowRef, watch } from 'vue'

const UNLOCK_DELAY_MS = 120
/** A press this near the last close is meant for the next close button. */
const STATIONARY_PX = 4
const HOVER_RELEASE_PX = 2

export interface ConsecutiveCloseOptions {
  scroller: () => HTMLElement | null
  unpinnedIds: () => readonly string[]
  isDirty: (tabId: string) => boolean
  requestClose: (tabId: string) => void
}

/**
 * Keeps a strip steady while several tabs are closed in a row: the others keep their width until the pointer has
 * left the header, so the next close button slides under it.
 */
export function useConsecutiveClose({
  scroller,
  unpinnedIds,
  isDirty,
  requestClose,
}: ConsecutiveCloseOptions) {
  const lockedTabWidthPx = shallowRef<number | null>(null)
  /** Room after the last tab, without which a scrolled strip would jump back when it gets shorter. */
  const lockedSpacerPx = shallowRef(0)
  /** The browser updates :hover only when the pointer moves, so the tab that slid under it is marked by hand. */
  const hoverLockedTabId = shallowRef<string | null>(null)
  const closeHoverLockedTabId = shallowRef<string | null>(null)
  let lockPoint = { x: 0, y: 0 }

  const distanceFromLock = ({ clientX, clientY }: MouseEvent) =>
    Math.hypot(clientX - lockPoint.x, clientY - lockPoint.y)

  function releaseHover() {
    hoverLockedTabId.value = null
    closeHoverLockedTabId.value = null
  }

  function release() {
    unlock.stop()
    lockedTabWidthPx.value = null
    lockedSpacerPx.value = 0
    releaseHover()
  }
  const unlock = useTimeoutFn(release, UNLOCK_DELAY_MS, { immediate: false })

  function lock(tabId: string, event: MouseEvent, isFromButton: boolean) {
    const strip = scroller()
    const tabs = strip?.querySelectorAll<HTMLElement>('[data-workbench-tab-id]') ?? []
    const element = [...tabs].find(({ dataset }) => dataset.workbenchTabId === tabId)
    if (!strip || !element) return
    unlock.stop()
    const ids = unpinnedIds()
    const width = lockedTabWidthPx.value ?? element.getBoundingClientRect().width
    if (width > 0 && ids.length > 1) {
      lockedTabWidthPx.value = width
      if (strip.scrollLeft > 0) lockedSpacerPx.value += width
    }
    const nextId = ids[ids.indexOf(tabId) + 1] ?? null
    hoverLockedTabId.value = nextId
    closeHoverLockedTabId.value = isFromButton && nextId !== null && !isDirty(nextId) ? nextId : null
    lockPoint = { x: event.clientX, y: event.clientY }
  }

  /** Closes a tab after a click on its close button, or a middle click on the tab. */
  function close(tabId: string, event: MouseEvent) {
    const isMiddleClick = event.button === 1
    const isByPointer = isMiddleClick || event.detail > 0
    if (isByPointer && unpinnedIds().includes(tabId) && !isDirty(tabId)) lock(tabId, event, !isMiddleClick)
    requestClose(tabId)
  }

  /** Whether a press is meant for the next close button, which may still be moving to this place. */
  const isStationary = (event: MouseEvent) =>
    closeHoverLockedTabId.value !== null && event.button === 0 && distanceFromLock(event) <= STATIONARY_PX

  function closeIfStationary(event: MouseEvent) {
    const tabId = closeHoverLockedTabId.value
    if (tabId !== null && isStationary(event)) close(tabId, event)
  }

  watch(
    () => unpinnedIds().length,
    (count, before) => {
      if (count <= 1 || count > before) release()
    },
  )

  return {
    lockedTabWidthPx,
    lockedSpacerPx,
    hoverLockedTabId,
    closeHoverLockedTabId,
    close,
    isStationary,
    closeIfStationary,
    release,
    headerListeners: {
      pointerenter: () => unlock.stop(),
      pointermove(event: PointerEvent) {
        if (distanceFromLock(event) > HOVER_RELEASE_PX) releaseHover()
      },
      pointerleave() {
        releaseHover()
        if (lockedTabWidthPx.value !== null) unlock.start()
      },
    },
  }
}
