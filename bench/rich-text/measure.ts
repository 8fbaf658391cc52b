/**
 * Measures what it costs the page to follow a long reply, beside the same text without any formatting.
 *
 *   npx tsx bench/rich-text/measure.ts [--runs 3]
 *
 * 60,000 characters arrive in 3,000 pieces, 200 a second. Compare the figures of one run only, on an idle machine.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { chromium } from 'playwright-core'
import { build, preview } from 'vite'

const { values } = parseArgs({ options: { runs: { type: 'string', default: '3' } }, allowPositionals: true })
/**
 * The build goes to a folder of its own, which is removed at the end, once the preview server no
 * longer needs it.
 */
const outDir = mkdtempSync(join(tmpdir(), 'rich-text-'))
const site = {
  configFile: fileURLToPath(new URL('./vite.config.ts', import.meta.url)),
  logLevel: 'error',
  build: { outDir },
} as const
await build(site)
/**
 * Port 0 lets the system choose a free port; the address is then read from `resolvedUrls`.
 */
const server = await preview({ ...site, preview: { host: '127.0.0.1', port: 0 } })
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })

/**
 * Every measurement gets a new page, so nothing drawn or collected by an earlier one weighs on it.
 */
async function measure(query: string) {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  await page.goto(`${server.resolvedUrls!.local[0]}?${query}`, { waitUntil: 'networkidle' })
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  // `TaskDuration` is a running total in seconds since the page began. Only the difference of two
  // readings tells what following the text cost, without the loading before it.
  const busySeconds = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration')!.value
  }
  const before = await busySeconds()
  const { longTasks, frameGap } = await page.evaluate(() => window.followReply(60_000))
  const busy = (await busySeconds()) - before
  await page.close()
  return { busy, longTasks, frameGap }
}

type Figures = Awaited<ReturnType<typeof measure>>
const rich: Figures[] = []
const plain: Figures[] = []
// Rich and plain take turns, so a machine that grows slower or warmer affects both alike.
for (let run = 0; run < Number(values.runs); run++) {
  rich.push(await measure(''))
  plain.push(await measure('plain'))
}

/**
 * Takes the middle of the sorted runs: index 1 of three, and index 2 of four, the upper of the two
 * in the middle. It needs at least one run. Sorting is harmless to `rich` and `plain`, since `map`
 * has made a new array.
 */
const median = (runs: Figures[], figure: keyof Figures) =>
  runs
    .map((run) => run[figure])
    .sort((a, b) => a - b)
    [runs.length >> 1]!.toFixed(1)
const report = (text: string, figure: keyof Figures) =>
  console.log(`${text}: ${median(rich, figure)} (plain text: ${median(plain, figure)})`)
report('seconds of work in the page', 'busy')
report('tasks over 50 ms', 'longTasks')
report('95 % of the frames within, ms', 'frameGap')

await browser.close()
await server.close()
rmSync(outDir, { recursive: true })
