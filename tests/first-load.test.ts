/** What has to be loaded before somebody can write. */
import type { Route } from 'playwright-core'
import { expect, it } from 'vitest'
import { openWorkspace, server } from './support/world'

const TRANSCRIPT_CHUNK = '**/assets/chat-transcript-*.js'

it('takes text after at most 1,500 kB of script', async () => {
  const page = await openWorkspace({ path: '/logo.svg' })
  // A browser that saves data fetches nothing ahead, so only what the composer needs is counted.
  await page.addInitScript(`Object.defineProperty(navigator, 'connection', { value: { saveData: true } })`)
  // The browser lists only 250 loads unless it is told otherwise.
  await page.addInitScript('performance.setResourceTimingBufferSize(5000)')
  await page.goto(`${server.url}/bot/mira`)
  await page.getByRole('textbox', { name: 'Ask anything' }).waitFor()

  const bytes = await page.evaluate(() =>
    (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .filter(({ name }) => name.endsWith('.js'))
      .reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0),
  )
  expect(bytes / 1024).toBeGreaterThan(500)
  expect(bytes / 1024).toBeLessThanOrEqual(1500)
})

it('opens a chat at its end when the message views arrive after its history', async () => {
  const page = await openWorkspace({ path: '/logo.svg' })
  const held = new Promise<Route>((resolve) => void page.route(TRANSCRIPT_CHUNK, resolve))
  await page.goto(`${server.url}/bot/atlas`, { waitUntil: 'commit' })
  const history = page.waitForResponse(/\/messages\?/)
  await page.getByText('Move the harbour API, address by address').first().click()
  await (await history).finished()
  await page.getByRole('textbox', { name: 'Ask anything' }).fill('Written meanwhile')

  await (await held).continue()

  const lastTurn = page.locator('[data-chat-turn]').last()
  await lastTurn.waitFor()
  await expect
    .poll(() =>
      lastTurn.evaluate((turn) => {
        const { scrollHeight, scrollTop, clientHeight } = turn.closest('[data-slot=scroll-area-viewport]')!
        return scrollTop > 0 && scrollHeight - scrollTop - clientHeight < 5
      }),
    )
    .toBe(true)
})
