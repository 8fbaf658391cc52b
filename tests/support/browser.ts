/**
 * Starts a stand-in server with the built page, and a browser, for one test file: on a free port, with an empty
 * profile.
 */
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { startServer } from '../../dev/server'

export const PAGE_FOLDER = process.env.TAVRO_PAGE ?? join(import.meta.dirname, '../../dist/page')
export type TestServer = Awaited<ReturnType<typeof startServer>>

export const startTestServer = () =>
  startServer({ page: PAGE_FOLDER, quiet: true, control: true, password: 'northwind' })

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

export function findChromium(): string {
  if (process.env.TAVRO_BROWSER) return process.env.TAVRO_BROWSER
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    for (const name of NAMES) {
      try {
        accessSync(join(folder, name), constants.X_OK)
        return join(folder, name)
      } catch {
        // The browser isn't in this folder.
      }
    }
  }
  throw new Error('No Chromium, Chrome or Edge on PATH')
}

export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: findChromium(),
    args: [
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--allow-loopback-in-peer-connection',
    ],
  })

/** Opens a page at the given address for a user who is signed in already. */
export async function openSignedIn(
  browser: Browser,
  server: TestServer,
  { email = 'elena@northwind.test', path = '/', ...options }: SignedIn = {},
): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 1280, height: 800 }, ...options })
  const answer = await context.request.post(`${server.url}/api/v1/auth/login`, {
    data: { email, password: server.state.options.password },
  })
  if (!answer.ok()) throw new Error(`${email} can't sign in: ${answer.status()}`)
  const page = await context.newPage()
  await page.goto(server.url + path)
  return page
}

type SignedIn = BrowserContextOptions & { email?: string; path?: string }
