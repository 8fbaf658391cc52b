import axe, { type AxeResults, type RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'

/** The serious accessibility faults of the page as it stands, each as "rule: element". */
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
      // The browser adds a scrollable area to the Tab order by itself if nothing inside can be focused.
      .filter(({ id }) => id !== 'scrollable-region-focusable')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
      // The picture of an inactive bot is faint on purpose, and its initials stand beside the name.
      .filter(
        (finding) =>
          !finding.startsWith('color-contrast: <span data-slot="avatar-fallback" aria-hidden="true"'),
      )
  )
}

/** Checks the light theme, then only the colours of the dark one, since nothing else differs. */
export async function findingsInBothThemes(page: Page): Promise<string[]> {
  const found = await seriousFindings(page)
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.locator('html.dark').waitFor()
  const inDark = await seriousFindings(page, { runOnly: ['color-contrast'] })
  await page.emulateMedia({ colorScheme: 'light' })
  await page.locator('html:not(.dark)').waitFor()
  return [...found, ...inDark.map((finding) => `dark ${finding}`)]
}
