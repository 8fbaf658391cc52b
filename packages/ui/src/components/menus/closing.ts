/**
 * A menu has the keyboard until it has faded out, which takes a while on a busy computer. What is typed meanwhile is
 * meant for what comes next, and must not choose in the menu again. Escape and shortcuts still reach the page.
 */
export function ignoreKeysOnceClosed(event: KeyboardEvent) {
  const { dataset } = event.currentTarget as HTMLElement
  if (dataset.state !== 'closed' || event.ctrlKey || event.metaKey || event.altKey) return
  if (event.key === 'Escape') return
  event.preventDefault()
  event.stopPropagation()
}
