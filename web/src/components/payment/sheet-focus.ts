import { moveFocusByArrow } from '@/utils/arrow-focus'

/** Arrows move the focus among a group's radios. They choose nothing, since a choice can leave the view. */
export const moveAmongRadios = (event: KeyboardEvent) => moveFocusByArrow(event, '[role="radio"]:enabled')

/** Gives the focus to the first of the selectors that finds something. */
export function focusFirst(root: Element | null | undefined, selectors: string[]) {
  selectors
    .map((selector) => root?.querySelector<HTMLElement>(selector))
    .find(Boolean)
    ?.focus()
}
