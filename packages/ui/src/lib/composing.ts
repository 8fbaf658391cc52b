/** Keeps a panel open when Escape only drops a half-composed Chinese or Japanese word. */
export function keepOpenWhileComposing(event: KeyboardEvent) {
  if (event.isComposing || event.keyCode === 229) event.preventDefault()
}
