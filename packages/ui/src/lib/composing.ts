/** Escape that drops a half-composed Chinese or Japanese word closes nothing. */
export function keepOpenWhileComposing(event: KeyboardEvent) {
  if (event.isComposing || event.keyCode === 229) event.preventDefault()
}
