import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startShell } from './start-shell'
import type { Platform } from './platform'

const here = import.meta.dirname
const version: string = import.meta.env.TAVRO_VERSION
const environment = process.env
const argv = process.argv.slice(1)

async function inElectron(): Promise<Platform> {
  const { createElectronPlatform } = await import('./platform/electron')
  return createElectronPlatform({ preload: join(here, 'preload.cjs') })
}

async function inChromium(): Promise<Platform> {
  const { createChromiumPlatform } = await import('./platform/chromium')
  const platform = createChromiumPlatform({
    version,
    argv,
    bridge: readFileSync(join(here, 'bridge.js'), 'utf8'),
    userDataFolder: environment.TAVRO_USER_DATA,
    headless: environment.TAVRO_HEADLESS === '1',
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, platform.quit)
  // The channel to `npm start` closes when `npm start` ends, even if it was killed.
  process.on('disconnect', platform.quit)
  if (process.connected === false) process.exit(0)
  return platform
}

// `TAVRO_ELECTRON_ONLY` is a constant of the build: a packaged application leaves out the Chromium adapter.
const platform = await (import.meta.env.TAVRO_ELECTRON_ONLY || process.versions.electron
  ? inElectron()
  : inChromium())
// `startShell` isn't awaited: Electron gets ready only when this file has run to its end.
void startShell(platform, {
  rendererDir: join(here, '../page'),
  buildBaseUrl: import.meta.env.TAVRO_BUILD_BASE_URL,
  updateFeedUrl: import.meta.env.TAVRO_UPDATE_FEED_URL,
  environment,
  argv,
})
