import axe, { type AxeResults, type RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'

/** What keeps somebody from reading or using the page as it stands, each as "rule: element". */
export async function seriousFindings(page: Page, options: RunOptions = {}): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  const { violations } = await page.evaluate(
    (given) =>
      (window as unknown as { axe: { run: (options: RunOptions) => Promise<AxeResults> } }).axe.run({
        resultTypes: ['violations'],
        ...given,
      }),
    options,
  )
  return (
    violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      // The browser makes a scrolled area a stop of the Tab key by itself where nothing inside is one.
      .filter(({ id }) => id !== 'scrollable-region-focusable')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
  )
}

/** In the light theme and in the dark one, which differ in nothing but their colours. */
export async function findingsInBothThemes(page: Page): Promise<string[]> {
  const found = await seriousFindings(page)
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.locator('html.dark').waitFor()
  const inDark = await seriousFindings(page, { runOnly: ['color-contrast'] })
  await page.emulateMedia({ colorScheme: 'light' })
  await page.locator('html:not(.dark)').waitFor()
  return [...found, ...inDark.map((finding) => `dark ${finding}`)]
}
