/** Terminal, sites and desktop in the application's own window, whose page lives at another origin than the server. */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { PAGE_FOLDER, startTestServer, type TestServer } from '../support/browser'
import {
  enterDesktop,
  expectInTerminal,
  expectOnDesktop,
  openPane,
  runInTerminal,
  serveHostileSite,
} from '../support/remote'
import { startTestShell } from './support'

/**
 * Both are started once and shared by every test below, so a change one test makes to the server
 * or the page is still there for the next.
 */
let server: TestServer
let shell: Awaited<ReturnType<typeof startTestShell>>

// Signs in as `elena` with the password the test server itself holds. Waiting for the New Chat tab
// means the tests begin in a loaded workspace.
beforeAll(async () => {
  server = await startTestServer()
  shell = await startTestShell({ serverUrl: server.url, page: PAGE_FOLDER })
  const { page } = shell
  await page.getByRole('textbox').fill('elena')
  await page.keyboard.press('Enter')
  await page.locator('input[type=password]').fill(server.state.options.password)
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'New Chat' }).waitFor()
})
afterAll(async () => {
  await shell?.close()
  await server?.close()
})

it('runs a shell', async () => {
  await openPane(shell.page, /terminal/i)
  await expectInTerminal(shell.page, /mira ~ \$/)
  // The typed command holds `6 * 7` but never `42`, so a line starting with 42 can only be the
  // shell's own output, not the echo of the keys.
  await runInTerminal(shell.page, 'echo $((6 * 7))')
  await expectInTerminal(shell.page, /^42/m)
})

it('shows a site, which reaches neither the bridge nor the system browser', async () => {
  const { page, opened } = shell
  const { port, expectContained } = await serveHostileSite(server.url)
  await openPane(page, /browser/i)
  await page.locator('iframe[title=Browser]').waitFor()
  await page.getByLabel('Browser address').fill(String(port))
  await page.keyboard.press('Enter')
  await expectContained()
  // `opened` records what the shell passes to `openExternal`, so an empty list shows that nothing
  // was handed to the system.
  expect(opened).toEqual([])
})

it.each([false, true])(
  'drives the desktop (cloud runtime: %s)',
  { timeout: 120_000 },
  async (cloud_runtime) => {
    const { page } = shell
    const body = JSON.stringify({ do: 'capabilities', cloud_runtime })
    // The switch comes before the reload, so the reloaded page starts with it.
    await fetch(`${server.url}/__control`, { method: 'POST', body })
    await page.reload()
    await openPane(page, /desktop/i)
    await enterDesktop(page)
    // Selecting everything first lets the second run replace the `cloud false` of the first
    // instead of adding to it.
    await page.keyboard.press('Control+a')
    await page.keyboard.type(`cloud ${cloud_runtime}`)
    await expectOnDesktop(server, { notes: `cloud ${cloud_runtime}` })
  },
)
