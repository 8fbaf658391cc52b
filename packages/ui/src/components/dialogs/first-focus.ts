/** Focuses the dialog's card if its first control is out of sight, as below content that is still loading. */
export function keepFocusInView({ currentTarget }: Event) {
  const card = currentTarget as HTMLElement
  setTimeout(() => {
    const focused = document.activeElement
    if (!focused || focused === card || !card.contains(focused)) return
    const isInView = focused.getBoundingClientRect().top < card.getBoundingClientRect().bottom
    if (!isInView) card.focus({ preventScroll: true })
  })
}
