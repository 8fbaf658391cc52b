/** Measures a chat of 1,000 turns: how soon its end is shown, and how evenly it scrolls once it has loaded. */
import type { Page } from 'playwright-core'
import { launchBrowser, openSignedIn, startTestServer } from '../tests/support/browser'
import { percentile, report } from './report'

const LONG_CHAT = 'Move the harbour API, address by address'
const FRAMES = 300

const server = await startTestServer()
const browser = await launchBrowser()

// Written as text, since the loader would add helpers to functions that the page doesn't have.
const frameGaps = (findScroller: string): string => `new Promise((resolve) => {
  const scroller = ${findScroller}
  const gaps = []
  let last = performance.now()
  const step = (now) => {
    gaps.push(now - last)
    last = now
    scroller.scrollTop -= 120
    if (gaps.length < ${FRAMES}) requestAnimationFrame(step)
    else resolve(gaps.slice(5))
  }
  requestAnimationFrame(step)
})`

async function plainPage(page: Page): Promise<number[]> {
  await page.setContent(`${'<p>A line of a plain text that is about as long as an answer.</p>'.repeat(5000)}`)
  await page.evaluate('scrollTo(0, document.body.scrollHeight)')
  return page.evaluate<number[]>(frameGaps('document.scrollingElement'))
}

const page = await openSignedIn(browser, server, { path: '/bot/atlas' })
const row = page.getByText(LONG_CHAT).first()
await row.waitFor()
await page.waitForTimeout(2000)
const start = performance.now()
await row.click()
const turns = page.locator('[data-chat-turn]')
await turns.last().waitFor()
const opened = performance.now() - start

// Older parts of the chat load when the user scrolls near them: scroll up until the whole chat is here.
const scroller = `(() => {
  let node = document.querySelector('[data-chat-turn]')
  while (node.scrollHeight <= node.clientHeight || getComputedStyle(node).overflowY === 'visible') node = node.parentElement
  return node
})()`
await page.mouse.move(800, 400)
for (let known = 0, idle = 0; idle < 3;) {
  await page.mouse.wheel(0, -20_000)
  await page.waitForTimeout(400)
  const count = await turns.count()
  idle = count === known ? idle + 1 : 0
  known = count
}
await page.waitForTimeout(3000)
await page.evaluate(`{ const node = ${scroller}; node.scrollTop = node.scrollHeight }`)
await page.waitForTimeout(1000)
const gaps = await page.evaluate<number[]>(frameGaps(scroller))
const plain = await plainPage(await browser.newPage({ viewport: { width: 1280, height: 800 } }))

console.log(`${await turns.count()} turns; the last one is there after ${Math.round(opened)} ms`)
report('95 % of the frames within', percentile(gaps, 0.95), percentile(plain, 0.95), 'ms', 'a plain page')
await browser.close()
await server.close()
process.exit(0)
