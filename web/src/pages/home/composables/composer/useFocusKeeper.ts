import { useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { COARSE_POINTER_MEDIA, matchesMedia } from '@/utils/environment'

const OUT_OF_REACH = '[inert], [hidden], [style*="display: none"]'

/** Reads no layout: it is asked after every change of a reply that is being written. */
const isGone = (control: Element) =>
  !control.isConnected || control.matches(':disabled') || control.closest(OUT_OF_REACH) !== null

/**
 * A control that is removed, hidden or disabled while it has the focus drops the focus to the page, and what is typed
 * next goes nowhere. Inside `root`, the focus goes to `successor` instead.
 */
export function useFocusKeeper(root: () => HTMLElement | null, successor: () => HTMLElement | null) {
  let holder: Element | undefined

  function release() {
    holder = undefined
    changes.disconnect()
  }

  function handOn() {
    if (!holder || !isGone(holder)) return
    const isUnclaimed = document.activeElement === holder || document.activeElement === document.body
    // On a touch screen the composer would raise the keyboard unasked.
    if (!isUnclaimed || !root()?.isConnected || matchesMedia(COARSE_POINTER_MEDIA)) return release()
    successor()?.focus({ preventScroll: true })
  }
  const changes = new MutationObserver(handOn)

  useEventListener(document, 'focusin', ({ target }) => {
    const area = root()
    if (!(target instanceof Element) || !area?.contains(target)) return release()
    holder = target
    changes.observe(area, {
      subtree: true,
      childList: true,
      attributeFilter: ['disabled', 'inert', 'hidden', 'style'],
    })
  })
  // A press outside the focused control gives the focus up on purpose.
  useEventListener(
    document,
    'pointerdown',
    ({ target }) => {
      if (!(target instanceof Node) || !holder?.contains(target)) release()
    },
    { capture: true },
  )
  onScopeDispose(release)
}
