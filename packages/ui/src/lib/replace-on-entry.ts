/**
 * Listeners for a field with a number: entering it selects the text, so that the next digit begins a new number instead
 * of landing in the old one. Coming back from another window is no entry, since half a number may stand there.
 */
export function replaceOnEntry() {
  let isWindowAway = false
  return {
    mousedown(event: MouseEvent) {
      const field = event.currentTarget as HTMLInputElement
      if (field === document.activeElement) return
      // Otherwise the press would put the caret where it hits, and select nothing.
      event.preventDefault()
      field.focus()
    },
    focus({ currentTarget: field }: FocusEvent) {
      if (!isWindowAway) (field as HTMLInputElement).select()
      isWindowAway = false
    },
    blur({ currentTarget: field }: FocusEvent) {
      isWindowAway = field === document.activeElement
    },
  }
}
