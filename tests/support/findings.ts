import axe, { type AxeResults, type RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'

/** What keeps somebody from reading or using the page as it stands, each as "rule: element". */
export async function seriousFindings(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  const { violations } = await page.evaluate(() =>
    (window as unknown as { axe: { run: (options: RunOptions) => Promise<AxeResults> } }).axe.run({
      resultTypes: ['violations'],
    }),
  )
  return (
    violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      // The browser makes a scrolled area a stop of the Tab key by itself where nothing inside is one.
      .filter(({ id }) => id !== 'scrollable-region-focusable')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
  )
}

const ACCEPTED = [
  // Rows of sessions and tool calls act as a whole, with a smaller button inside that Tab reaches by itself.
  /^nested-interactive: .*(sidebar-session-row|process-line)/,
  // The name of an inbox row has its title, bot and kind as they are shown, and leaves out the bot's initial and the age.
  /^label-content-name-mismatch: .*inbox-row/,
]

export const unacceptedFindings = async (page: Page) =>
  (await seriousFindings(page)).filter((finding) => !ACCEPTED.some((accepted) => accepted.test(finding)))
