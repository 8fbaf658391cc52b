/**
 * Starts a stand-in server with the built page, and a browser, for one test file: on a free port, with an empty
 * profile.
 */
import { join } from 'node:path'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { startServer } from '../../dev/server'
import { findBrowser } from '../../src/main/platform/chromium/browser'

export const PAGE_FOLDER = process.env.TAVRO_PAGE ?? join(import.meta.dirname, '../../dist/page')
export type TestServer = Awaited<ReturnType<typeof startServer>>

export const startTestServer = () =>
  startServer({ page: PAGE_FOLDER, quiet: true, control: true, password: 'northwind' })

export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: findBrowser(),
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
