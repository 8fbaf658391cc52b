/** Whether somebody has gone on to a control outside `area`, as during a slow call: the focus is then to stay there. */
export const hasGoneOn = (area: Element | null | undefined) =>
  document.activeElement !== document.body && !area?.contains(document.activeElement)
