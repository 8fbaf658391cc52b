import { nextTick, onScopeDispose, watchPostEffect } from 'vue'
import { TAKE_FOCUS } from './disabling'

/**
 * One rule for the whole page: a control that has the focus and is removed, disabled or hidden hands the focus on.
 * Otherwise the focus would fall to the page, and the next key would go nowhere. The focus goes to
 *
 * 1. the element that the nearest area around the control names for this (`useFocusSuccessor`),
 * 2. what stands in the control's place now, or beside it, or the heading above that. Where the rest of a settings row
 *    stays, the row itself takes the focus: the next Enter must not press the button beside, which may delete,
 * 3. after a dialog or menu: the control from which the reader came, by the same rule.
 */

interface Level {
  element: Element
  parent: Element
  before: Element | null
  after: Element | null
}
/** Where a control stands, level by level, up to the body of the page. */
interface Place {
  control: HTMLElement
  levels: Level[]
}

type Successor = () => HTMLElement | null | undefined

const STOPS = 'a[href], button, input, select, textarea, summary, [contenteditable="true"], [tabindex]'
const HEADING = ':is(h1, h2, h3, h4, h5, h6)'

const successors = new WeakMap<Element, Successor>()

/** The controls that had the focus last: in the page, in the dialog over it, in the menu over that, and so on. */
let trail: Place[] = []

function placeOf(control: HTMLElement): Place {
  const levels = []
  let element: Element = control
  for (
    let parent = element.parentElement;
    parent && element !== document.body;
    parent = parent.parentElement
  ) {
    levels.push({
      element,
      parent,
      before: element.previousElementSibling,
      after: element.nextElementSibling,
    })
    element = parent
  }
  return { control, levels }
}

/** Each dialog and menu is a child of the body, beside the page. */
const layerOf = ({ levels }: Place) => levels.at(-2)?.element

const isUsable = (control: Element) =>
  control.isConnected &&
  !control.matches(':disabled') &&
  control.closest('[inert]') === null &&
  control.checkVisibility({ visibilityProperty: true })

function takesFocus(control: HTMLElement | null | undefined, options?: FocusOptions): boolean {
  if (!control || !isUsable(control)) return false
  // On a touch screen a text field would raise the keyboard unasked.
  if (control.matches('input, textarea') && matchMedia('(pointer: coarse)').matches) return false
  control.focus({ ...options, preventScroll: true })
  if (document.activeElement !== control) return false
  if (!options?.preventScroll) control.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  return true
}

/** Focuses a heading or a row, which is no stop of the Tab key, but can be read out and gone on from. */
export function focusHeading(heading: HTMLElement | null | undefined, options?: FocusOptions): boolean {
  if (heading && !heading.hasAttribute('tabindex')) heading.tabIndex = -1
  return takesFocus(heading, options)
}

/** Focuses the first stop of the Tab key in `area`. */
export const focusFirstStop = (area: Element | null | undefined) =>
  [...(area?.querySelectorAll<HTMLElement>(STOPS) ?? [])].some(
    (stop) => stop.tabIndex >= 0 && takesFocus(stop),
  )

const TEXT_FIELD = 'input, textarea, [contenteditable="true"]'
const PICKER = 'select, [role=combobox]:not(input)'
const ROW = 'li, tr, [data-settings-row]'

/**
 * Focuses the first tab stop in `element`, or a row of the same kind as the `lost` one. After a text field it is no
 * picker, since whoever types on would choose something there. In a row that begins with a switch or a picker the row
 * itself takes the focus: after a deletion, the next key must not change the neighbour.
 */
function entersAt(element: Element, lost: HTMLElement): boolean {
  const role = lost.getAttribute('role')
  const isAlike = (other: Element) =>
    other.tagName === lost.tagName && other.getAttribute('role') === role && (role || other === element)
  const rowOf = (stop: Element) => {
    const row = stop.matches(`[role=switch], ${PICKER}`) ? stop.closest<HTMLElement>(ROW) : null
    return element.contains(row) ? row : null
  }
  return [element, ...element.querySelectorAll(STOPS)].some(
    (stop) =>
      stop.matches(STOPS) &&
      !(lost.matches(TEXT_FIELD) && stop.matches(PICKER)) &&
      ((stop as HTMLElement).tabIndex >= 0 || isAlike(stop)) &&
      (focusHeading(rowOf(stop)) || takesFocus(stop as HTMLElement)),
  )
}

/** Whether it has gone, with nothing in its place, from among controls that stay. */
function hasLeftOthers({ element, parent, before, after }: Level): boolean {
  const next = before ? before.nextElementSibling : parent.firstElementChild
  return !element.isConnected && next === after && parent.querySelector(STOPS) !== null
}

function handOnFrom({ control, levels }: Place): boolean {
  if (takesFocus(control)) return true
  for (const { element } of levels) {
    if (element.isConnected && takesFocus(successors.get(element)?.())) return true
  }
  let isSamePlace = true
  for (const level of levels) {
    const { parent, before } = level
    if (!parent.isConnected || parent === document.body) continue
    const around = [...parent.children]
    const start = before ? around.indexOf(before) + 1 : 0
    const near = [...around.slice(start), ...around.slice(0, start).reverse()]
    const headings = parent.querySelectorAll<HTMLElement>(
      `:scope > ${HEADING}, :scope > header ${HEADING}, h1`,
    )
    const takesHeading = () => [...headings].some((heading) => focusHeading(heading))
    const row = isSamePlace && hasLeftOthers(level) && parent.closest<HTMLElement>('[data-settings-row]')
    if (row && focusHeading(row)) return true
    if (!isSamePlace && takesHeading()) return true
    if (near.some((element) => entersAt(element, control))) return true
    if (takesHeading()) return true
    if (parent.matches('[role=dialog], [role=alertdialog]')) return takesFocus(parent as HTMLElement)
    isSamePlace = false
  }
  return false
}

function handOn() {
  if (!endMove) handOnLost()
}

function handOnLost() {
  if (document.activeElement !== document.body || trail.length === 0) return
  const last = trail.at(-1)!
  // A press beside all controls gives the focus up on purpose.
  if (isUsable(last.control)) return
  while (trail.length > 0) {
    const place = trail.pop()!
    if (layerOf(place)?.isConnected === false) continue
    if (place.control.isConnected && place.control.matches('[aria-busy=true]:disabled')) {
      place.control.dispatchEvent(new Event(TAKE_FOCUS))
      void nextTick(() => handOnFrom(place))
      return
    }
    if (handOnFrom(place)) return
  }
}

const WAIT_MS = 5000
/** After this time the focus waits on what is already drawn, usually the back button. */
const PARK_MS = 100

/** Ends the move that is still waiting. */
let endMove: (() => void) | undefined

/** Moves the focus to something that may still have to load, unless the reader goes on by themselves meanwhile. */
export function focusOnceDrawn(move: () => boolean) {
  endMove?.()
  const startedAt = performance.now()
  const listeners = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  /** What had the focus when a key was pressed that did nothing there. */
  let pressedOn: Element | undefined
  function end() {
    endMove = undefined
    clearTimeout(timer)
    listeners.abort()
  }
  function giveUp() {
    end()
    handOn()
  }
  function onKeydown() {
    const { activeElement } = document
    if (activeElement?.matches('[tabindex="-1"]')) pressedOn = activeElement
    else giveUp()
  }
  function attempt() {
    if (endMove !== end) return
    if (pressedOn && document.activeElement !== pressedOn) giveUp()
    else if (move()) end()
    else if (performance.now() - startedAt > WAIT_MS) giveUp()
    else {
      if (performance.now() - startedAt > PARK_MS) handOnLost()
      timer = setTimeout(attempt, 50)
    }
  }
  endMove = end
  const options = { capture: true, signal: listeners.signal }
  document.addEventListener('keydown', onKeydown, options)
  document.addEventListener('pointerdown', giveUp, options)
  void nextTick(attempt)
}

function noteLeft({ target, relatedTarget }: FocusEvent) {
  if (!(target instanceof HTMLElement)) return
  const place = placeOf(target)
  const layer = layerOf(place)
  const known = trail.findIndex((each) => layerOf(each) === layer)
  if (known >= 0) trail = trail.slice(0, known)
  trail.push(place)
  // Wait until the page is drawn, since the code that removed the control may move the focus itself.
  if (!relatedTarget) setTimeout(handOn)
}

/** Starts the rule above. Call it once, in the page's root. */
export function useFocusKeeper() {
  document.addEventListener('focusout', noteLeft)
  // Not every browser reports that the focus is lost.
  document.addEventListener('keydown', handOn, { capture: true })
  onScopeDispose(() => {
    document.removeEventListener('focusout', noteLeft)
    document.removeEventListener('keydown', handOn, { capture: true })
    trail = []
  })
}

/** Names the element that takes the focus of a control that is lost inside `area`. */
export function useFocusSuccessor(area: () => Element | null | undefined, successor: Successor) {
  watchPostEffect((onCleanup) => {
    const element = area()
    if (!element) return
    successors.set(element, successor)
    onCleanup(() => successors.delete(element))
  })
}
