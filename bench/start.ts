/** Measures the time from starting the shell to a usable sign-in page, and the memory that the shell keeps. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { findBrowser } from '../src/main/platform/chromium/browser'
import { startTestShell } from '../tests/shell/support'
import { PAGE_FOLDER, startTestServer } from '../tests/support/browser'
import { median, report } from './report'

const RUNS = 5
const server = await startTestServer()
/**
 * Read before the first shell starts, as the figure that the shell's memory is compared with. It
 * covers this process alone, not the processes of a browser.
 */
const emptyShell = process.memoryUsage().rss

async function blankWindow() {
  // A new profile for each run keeps one launch from profiting by what an earlier one has stored.
  const profile = mkdtempSync(join(tmpdir(), 'tavro-bench-'))
  const start = performance.now()
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: findBrowser(),
    args: [`--app=${server.url}/logo.svg`],
  })
  await context.pages()[0]?.waitForLoadState()
  const time = performance.now() - start
  await context.close()
  rmSync(profile, { recursive: true, force: true })
  return time
}

/**
 * Each run overwrites this, so the report shows the last run, not a median as for the times.
 */
let shellMemory = 0
async function signInPage() {
  const start = performance.now()
  const shell = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER })
  await shell.page.locator('form input').first().waitFor()
  const time = performance.now() - start
  // Has to be read before `close`, while the shell still holds its memory.
  shellMemory = process.memoryUsage().rss
  await shell.close()
  return time
}

const blank: number[] = []
const ours: number[] = []
// The two kinds take turns, so a slow spell of the machine affects both medians alike.
for (let run = 0; run < RUNS; run++) {
  blank.push(await blankWindow())
  ours.push(await signInPage())
}
report('Start to a usable sign-in page', median(ours), median(blank), 'ms', 'a blank window')
report('Memory of the shell', shellMemory / 2 ** 20, emptyShell / 2 ** 20, 'MB', 'the process before it')
await server.close()
process.exit(0)
