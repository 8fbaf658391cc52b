/** Clicks as a mouse does, at a given time. */
export function clickAt(timeStamp: number, element: Element, place: MouseEventInit = {}) {
  const press = new PointerEvent('pointerdown', { bubbles: true, ...place })
  Object.defineProperty(press, 'timeStamp', { value: timeStamp })
  element.dispatchEvent(press)
  element.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1, ...place }))
}
