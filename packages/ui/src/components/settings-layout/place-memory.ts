import { focusOnceDrawn, takeFocus } from '../../lib/focus-keeper'

interface Place {
  scrollTop: number
  /** Which of the view's controls had the focus; -1 when none had. */
  control: number
}

const CONTROLS = 'a[href], button:not(:disabled), input, select, textarea, [tabindex="0"]'
const controlsOf = (view: HTMLElement) => [...view.querySelectorAll<HTMLElement>(CONTROLS)]

function scrollerAround(element: HTMLElement) {
  for (
    let parent = element.parentElement;
    parent && parent !== document.body;
    parent = parent.parentElement
  ) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
}

/**
 * Remembers where the reader was in a list while one of its items is open in its place: how far it was scrolled, and
 * which control had the focus.
 */
export function createPlaceMemory(container: HTMLElement) {
  const scroller = scrollerAround(container)
  const places: Place[] = []
  let left: { view: HTMLElement; scrollTop: number; hadFocus: boolean } | undefined

  function leave(view: HTMLElement, direction: 'forward' | 'back') {
    const focused = document.activeElement as HTMLElement
    left = { view, scrollTop: scroller?.scrollTop ?? 0, hadFocus: view.contains(focused) }
    if (direction === 'forward') {
      places.push({ scrollTop: left.scrollTop, control: controlsOf(view).indexOf(focused) })
    }
  }

  function enter(view: HTMLElement, direction: 'forward' | 'back') {
    const place = direction === 'back' ? places.pop() : undefined
    if (scroller) {
      scroller.scrollTop = place?.scrollTop ?? 0
      // Keep the view that fades out where the reader saw it.
      if (left) left.view.style.translate = `0 ${scroller.scrollTop - left.scrollTop}px`
    }
    // A view that chose its first control itself has the focus already.
    if (left?.hadFocus && !view.contains(document.activeElement)) {
      const control = place && controlsOf(view)[place.control]
      ;(control ?? container).focus({ preventScroll: true })
      if (!control) {
        // Stop when the view has gone again, or the focus has moved on.
        const isOver = () => !view.isConnected || document.activeElement !== container
        focusOnceDrawn(() => isOver() || takeFocus(view.querySelector<HTMLElement>('h1, h2, h3')))
      }
    }
    left = undefined
  }

  return { leave, enter }
}
