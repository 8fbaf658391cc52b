import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startShell } from '.'
import type { Platform } from './platform'

const here = import.meta.dirname
const version: string = import.meta.env.TAVRO_VERSION
const environment = process.env
const argv = process.argv.slice(1)

async function createPlatform(): Promise<Platform> {
  if (process.versions.electron) {
    const { createElectronPlatform } = await import('./platform/electron')
    return createElectronPlatform({ preload: join(here, 'preload.cjs') })
  }
  const { createChromiumPlatform } = await import('./platform/chromium')
  const platform = createChromiumPlatform({
    version,
    argv,
    bridge: readFileSync(join(here, 'bridge.js'), 'utf8'),
    userDataFolder: environment.TAVRO_USER_DATA,
    headless: environment.TAVRO_HEADLESS === '1',
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, platform.quit)
  return platform
}

const platform = await createPlatform()
// Not awaited: Electron gets ready only when this file has run to its end.
void startShell(platform, {
  rendererDir: join(here, '../page'),
  buildBaseUrl: import.meta.env.TAVRO_BUILD_BASE_URL,
  updateFeedUrl: import.meta.env.TAVRO_UPDATE_FEED_URL,
  environment,
  argv,
})
