/**
 * Sets up one server and one browser for the test file that imports it. Each test begins with the server's first state,
 * and without an open window.
 */
import type { Browser } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest'
import { launchBrowser, openSignedIn, startTestServer, type TestServer } from './browser'

export let server: TestServer
export let browser: Browser

beforeAll(async () => {
  ;[server, browser] = await Promise.all([startTestServer(), launchBrowser()])
})
afterAll(async () => {
  await browser?.close()
  await server?.close()
})
beforeEach(() => control('reseed'))
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())))

/** Tells the server to do something that no window can ask for. */
export async function control(command: string, args: object = {}): Promise<Record<string, never>> {
  const body = JSON.stringify({ do: command, ...args })
  const answer = await fetch(`${server.url}/__control`, { method: 'POST', body })
  if (!answer.ok) throw new Error(await answer.text())
  return (await answer.json()) as Record<string, never>
}

/** Opens a window of a signed-in user, without animations to wait for. */
export const openWorkspace = (options: Parameters<typeof openSignedIn>[2] = {}) =>
  openSignedIn(browser, server, { reducedMotion: 'reduce', ...options })
