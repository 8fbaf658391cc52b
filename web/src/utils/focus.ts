/**
 * Whether the focus is on a control outside `area`. Ask it before a slow call gives the focus back: whoever has gone on to
 * something else meanwhile is to stay there.
 */
export const hasFocusGoneOn = (area: Element | null | undefined) =>
  document.activeElement !== document.body && !area?.contains(document.activeElement)

/** Whether a blur ends the work in a field. After a look at another window, one goes on typing in it. */
export const isFieldLeft = ({ target }: FocusEvent) => target !== document.activeElement
