/** Puts a text in place of the selection, as if it were typed: Ctrl+Z takes it back. */
export function insertText(field: HTMLTextAreaElement, text: string) {
  field.focus({ preventScroll: true })
  if (document.execCommand?.('insertText', false, text)) return
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new Event('input', { bubbles: true }))
}
