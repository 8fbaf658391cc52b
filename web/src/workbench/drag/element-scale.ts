/** How much larger an element is drawn than it is laid out, which differs while something around it is scaled. */
export function getElementScale(
  element: HTMLElement,
  rect: Pick<DOMRect, 'width' | 'height'> = element.getBoundingClientRect(),
): { x: number; y: number } {
  const scale = (drawn: number, laidOut: number) => (drawn > 0 && laidOut > 0 ? drawn / laidOut : 1)
  return { x: scale(rect.width, element.offsetWidth), y: scale(rect.height, element.offsetHeight) }
}
