/** Every page of the kit's gallery is accessible in both themes. */
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, it } from 'vitest'
import { serveGallery } from '../packages/ui/gallery/serve'
import { launchBrowser } from './support/browser'
import { seriousFindings } from './support/findings'

/**
 * The names are read while the file loads, because the tests below are built from them:
 * `dialogs.vue` becomes the family `dialogs`. A new page is covered without a change here, but its
 * opened state only if it also gets an entry in `openers`.
 */
const families = readdirSync(join(import.meta.dirname, '../packages/ui/gallery/pages')).map((file) =>
  basename(file, '.vue'),
)

/** The control on a page that opens something, by the page's name. */
const openers: Record<string, { role: 'button' | 'combobox'; name: string }> = {
  dates: { role: 'button', name: 'Last 30 days' },
  dialogs: { role: 'button', name: 'Panel' },
  menus: { role: 'button', name: 'Chat' },
  popovers: { role: 'button', name: 'Confirm' },
  selection: { role: 'combobox', name: 'Language' },
  sidebar: { role: 'button', name: 'left' },
}

let gallery: Awaited<ReturnType<typeof serveGallery>>
let browser: Browser
beforeAll(async () => {
  ;[gallery, browser] = await Promise.all([serveGallery(), launchBrowser()])
})
// Both are assigned together, so both are still undefined if the start failed, and the optional
// calls keep that error from being followed by a second one.
afterAll(() => Promise.all([browser?.close(), gallery?.close()]))

// The tests run side by side on one browser and one gallery, so each opens its own page and takes
// `expect` from its own context.
it.concurrent.for(families)('%s', async (family, { expect }) => {
  const page = await browser.newPage({ reducedMotion: 'reduce' })
  const complaints: string[] = []
  // Both listeners are set before the page loads, so that complaints of the first render count
  // too.
  page.on('pageerror', ({ message }) => complaints.push(message))
  page.on('console', (line) => {
    if (['error', 'warning'].includes(line.type())) complaints.push(line.text())
  })
  await page.goto(gallery.address({ family }))
  await page.locator('main > *').first().waitFor()

  for (const theme of ['light', 'dark']) {
    await page.getByLabel('theme', { exact: true }).selectOption(theme)
    expect(await seriousFindings(page), theme).toEqual([])
  }

  const opener = openers[family]
  if (opener) {
    await page.getByRole(opener.role, { name: opener.name }).first().click()
    await page.locator('[data-state="open"]:is([role="dialog"], [role="menu"], [role="listbox"])').waitFor()
    const findings = await seriousFindings(page)
    // A menu keeps the focus, so the user can't reach the controls that it hides from screen readers.
    expect(findings.filter((finding) => !finding.startsWith('aria-hidden-focus: <div id="app"'))).toEqual([])
  }
  // This comes last to include what switching the theme and opening the control have logged.
  expect(complaints).toEqual([])
  await page.close()
})
