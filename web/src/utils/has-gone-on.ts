/** Whether somebody has gone on to a control outside `area`, as during a slow call: the focus is then to stay there. */
export const hasGoneOn = (area: Element | null | undefined) =>
  document.activeElement !== document.body && !area?.contains(document.activeElement)

/** Whether a blurred field was left for good. After a look at another window, one goes on typing in it. */
export const isLeft = ({ target }: FocusEvent) => target !== document.activeElement
