const STEPS: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }

/** Arrows move the focus among a group's radios. They choose nothing, since a choice can leave the view. */
export function moveAmongRadios(event: KeyboardEvent) {
  const step = STEPS[event.key]
  if (!step || !(event.currentTarget instanceof HTMLElement)) return
  event.preventDefault()
  const radios = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="radio"]:enabled')]
  const index = radios.findIndex((radio) => radio === event.target)
  radios.at((index + step) % radios.length)?.focus()
}

/** Gives the focus to the first of the selectors that finds something. */
export function focusFirst(root: Element | null | undefined, selectors: string[]) {
  selectors
    .map((selector) => root?.querySelector<HTMLElement>(selector))
    .find(Boolean)
    ?.focus()
}
