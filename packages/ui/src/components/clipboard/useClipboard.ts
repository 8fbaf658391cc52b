/** Copies text. Resolves to false, and never throws, when the text didn't reach the clipboard. */
export function useClipboard() {
  const canWrite = typeof navigator !== 'undefined' && typeof navigator.clipboard?.writeText === 'function'
  const canCommand = typeof document !== 'undefined' && typeof document.execCommand === 'function'

  async function copyText(text: string): Promise<boolean> {
    if (!canWrite) return canCommand && copyWithExecCommand(document, text)
    try {
      await navigator.clipboard.writeText(text)
      return true
    } catch {
      // The browser or the user refused, and the old command would only get around that.
      return false
    }
  }

  return { isSupported: canWrite || canCommand, copyText }
}

/** The old way, for pages without the asynchronous clipboard: it copies what is selected in a field. */
export function copyWithExecCommand(document: Document, text: string): boolean {
  if (typeof document.execCommand !== 'function') return false

  const focused = document.activeElement as HTMLElement | null
  const field = document.createElement('textarea')
  field.value = text
  field.readOnly = true
  field.tabIndex = -1
  field.style.cssText = 'position: fixed; top: 0; left: -9999px'
  try {
    // A modal dialog pulls the focus back from everything outside it.
    const home = focused?.closest('[role="dialog"], [role="alertdialog"]') ?? document.body
    home.append(field)
    field.focus({ preventScroll: true })
    field.select()
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    field.remove()
    focused?.focus({ preventScroll: true })
  }
}
