/** What has to be loaded before the user can write. */
import type { Page, Route } from 'playwright-core'
import { expect, it } from 'vitest'
import { openWorkspace, server } from './support/world'

const TRANSCRIPT_CHUNK = '**/assets/chat-transcript-*.js'

/** The calls that tell who is signed in, whether their team is ready, and which bot the address means. */
const NEEDED_CALLS = /^\/api\/(v1\/(teams|users\/me|teams\/[^/]+\/runtime)|tavro\/(users\/me|bots\/mira))$/

/** Opens a page that saves data, and so fetches nothing ahead: only what the first screen needs is counted. */
async function openWithoutPrefetch() {
  const page = await openWorkspace({ path: '/logo.svg' })
  await page.addInitScript(`Object.defineProperty(navigator, 'connection', { value: { saveData: true } })`)
  // The browser lists only 250 loads unless it is told otherwise.
  await page.addInitScript('performance.setResourceTimingBufferSize(5000)')
  return page
}

const loadedScripts = (page: Page) =>
  page.evaluate(() =>
    (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .filter(({ name }) => name.endsWith('.js'))
      .map(({ name, decodedBodySize }) => ({ name, kilobytes: decodedBodySize / 1024 })),
  )

it('takes text after at most 1,500 kB of script, in a few files', async () => {
  const page = await openWithoutPrefetch()
  await page.goto(`${server.url}/bot/mira`)
  await page.getByRole('textbox', { name: 'Ask anything' }).waitFor()

  const scripts = await loadedScripts(page)
  const kilobytes = scripts.reduce((sum, script) => sum + script.kilobytes, 0)
  expect(kilobytes).toBeGreaterThan(500)
  expect(kilobytes).toBeLessThanOrEqual(1500)
  expect(scripts.length, scripts.map(({ name }) => name).join('\n')).toBeLessThanOrEqual(15)
})

it('fetches the workspace and the font beside the entry, and the rest before the server has answered', async () => {
  const page = await openWithoutPrefetch()
  const asked = (...names: string[]) =>
    Promise.all(names.map((name) => page.waitForRequest(`**/assets/${name}`)))
  const entry = new Promise<Route>((resolve) => void page.route('**/assets/start-*.js', resolve))
  await page.route('**/api/**', () => {})
  const besideEntry = asked('workspace-*.js', 'inter-latin-wght-*.woff2')
  await page.goto(`${server.url}/bot/mira`, { waitUntil: 'commit' })
  await besideEntry

  const besideCalls = asked('en-*.js', 'workspace-*.css')
  await (await entry).continue()
  await expect(besideCalls).resolves.toHaveLength(2)
})

it('takes text, and draws the sidebar, while all but the first few calls are unanswered', async () => {
  const page = await openWithoutPrefetch()
  await page.route(
    ({ pathname }) => pathname.startsWith('/api/') && !NEEDED_CALLS.test(pathname),
    () => {},
  )
  await page.goto(`${server.url}/bot/mira`)

  const composer = page.getByRole('textbox', { name: 'Ask anything' })
  await composer.fill('Written early')
  await page.getByRole('complementary').getByText('Recents').waitFor()
  expect(await composer.inputValue()).toBe('Written early')
})

it('loses no key that is typed straight after the first picker was opened', async () => {
  const page = await openWithoutPrefetch()
  await page.goto(`${server.url}/settings/profile`)
  await page.getByRole('combobox', { name: 'Timezone', exact: true }).focus()
  await page.route('**/assets/*.js', () => {})

  await page.keyboard.press('Enter')
  await page.keyboard.type('lisbon')
  expect(await page.getByRole('combobox', { name: 'Search timezone' }).inputValue()).toBe('lisbon')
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
