const STEPS: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }

/** For the keydown of a group: an arrow moves the focus to the next or the former of its `items`, in a circle. */
export function moveFocusByArrow(event: KeyboardEvent, items: string) {
  const step = STEPS[event.key]
  if (!step || !(event.currentTarget instanceof HTMLElement)) return
  event.preventDefault()
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(items)]
  const index = stops.findIndex((stop) => stop === event.target)
  stops.at((index + step) % stops.length)?.focus()
}
