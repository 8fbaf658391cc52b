import { onMounted, onScopeDispose } from 'vue'

/** Without a page margin the browser can't add its own header and footer. The window's frame must not clip. */
const PAGE_RULE = `
@page { size: A4; margin: 0 }
@media print {
  html, body, #app { height: auto !important; overflow: visible !important; background: #fff !important }
  html { color-scheme: light !important }
  body > :not(#app), #app > section > :not(main) { display: none !important }
}`
/** The focus counts only after this time, since opening the print dialog can itself move it. */
const FOCUS_DELAY_MS = 300
const LONGEST_TITLE_MS = 15_000

/** Prints the page on A4, under a title that becomes the name of the PDF. */
export function useDocumentPrint() {
  const pageRule = document.createElement('style')
  pageRule.dataset.invoicePageRule = ''
  pageRule.textContent = PAGE_RULE
  let restoreTitle: (() => void) | undefined

  onMounted(() => document.head.append(pageRule))
  onScopeDispose(() => {
    restoreTitle?.()
    pageRule.remove()
  })

  return function print(title: string) {
    restoreTitle?.()
    const formerTitle = document.title
    // Not every web view tells when its dialog has closed.
    const timers = [
      setTimeout(() => window.addEventListener('focus', restore), FOCUS_DELAY_MS),
      setTimeout(restore, LONGEST_TITLE_MS),
    ]
    function restore() {
      for (const timer of timers) clearTimeout(timer)
      window.removeEventListener('afterprint', restore)
      window.removeEventListener('focus', restore)
      document.title = formerTitle
      restoreTitle = undefined
    }
    restoreTitle = restore
    window.addEventListener('afterprint', restore)
    document.title = title
    window.print()
  }
}
