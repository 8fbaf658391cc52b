/** The one headless Chromium in which a server's desktops and encoders run. */
import type { BrowserContextOptions, Page } from 'playwright-core'
import { findBrowser } from '../../../src/main/platform/chromium/browser'
import { liveSlice, type State } from '../core/state'
import { createSharedResource } from './shared-resource'

const LINGER_MS = 1000

async function launch() {
  const { chromium } = await import('playwright-core')
  return chromium.launch({
    executablePath: findBrowser(),
    args: ['--allow-loopback-in-peer-connection', '--disable-background-networking'],
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  })
}

/** Closes a page or a browser that may have gone already. Closing fails for no other reason. */
export function closeQuietly(target: { close: () => Promise<void> }) {
  target.close().catch(() => {})
}

const browsers = liveSlice(() => createSharedResource(launch, closeQuietly, LINGER_MS))

export const isBrowserRunning = (state: State) => browsers(state).current() !== undefined

/** Opens a page in the shared browser. It closes with the server at the latest. */
export async function openHeadlessPage(state: State, options: BrowserContextOptions): Promise<Page> {
  const { uptime } = state
  const shared = browsers(state)
  const { resource: browser, release } = await shared.lease()
  try {
    const page = await browser.newPage(options)
    uptime.throwIfAborted()
    const end = () => shared.end()
    uptime.addEventListener('abort', end)
    page.once('crash', closeQuietly)
    page.once('close', () => {
      uptime.removeEventListener('abort', end)
      release()
    })
    return page
  } catch (error) {
    release()
    if (uptime.aborted || !browser.isConnected()) shared.end()
    throw error
  }
}
