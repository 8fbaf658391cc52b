/** Finds controls that the mouse can't use, because something else covers their centre. */
import type { Page } from 'playwright-core'

const CONTROLS = [
  'a[href]',
  'button',
  'input',
  'textarea',
  'select',
  ...['button', 'checkbox', 'combobox', 'menuitem', 'option', 'switch', 'tab'].map(
    (role) => `[role=${role}]`,
  ),
].join()

/** Lists the covered controls in a window of the given width. Afterwards the window has its own size again. */
export async function coveredControls(page: Page, width = 1280) {
  const size = page.viewportSize()!
  await page.setViewportSize({ width, height: size.height })
  const covered = await page.locator(CONTROLS).evaluateAll((controls) => {
    /** False for a control that is invisible, too small to use or closed to the pointer. */
    const isOffered = (control: Element) => {
      const { width, height } = control.getBoundingClientRect()
      return (
        Math.min(width, height) > 4 &&
        control.checkVisibility({ visibilityProperty: true }) &&
        getComputedStyle(control).pointerEvents !== 'none' &&
        !control.closest('[inert], [aria-hidden=true], [disabled]')
      )
    }
    return controls.filter(isOffered).flatMap((control) => {
      control.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })
      const { left, top, width, height } = control.getBoundingClientRect()
      const hit = document.elementFromPoint(left + width / 2, top + height / 2)
      const label = hit?.closest('label')?.control
      if (!hit || control.contains(hit) || label === control) return []
      const nameOf = (element: Element) =>
        `<${element.tagName.toLowerCase()} class="${element.getAttribute('class')}"> ${element.getAttribute('aria-label') ?? element.textContent?.trim()}`.slice(
          0,
          160,
        )
      return `${nameOf(control)} lies under ${nameOf(hit)}`
    })
  })
  await page.setViewportSize(size)
  return covered
}
