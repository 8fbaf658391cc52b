/** The first control may lie far below, while what stands above it is still loading. The card takes the focus then. */
export function keepFocusInView({ currentTarget }: Event) {
  const card = currentTarget as HTMLElement
  setTimeout(() => {
    const focused = document.activeElement
    if (!focused || focused === card || !card.contains(focused)) return
    const isInView = focused.getBoundingClientRect().top < card.getBoundingClientRect().bottom
    if (!isInView) card.focus({ preventScroll: true })
  })
}
