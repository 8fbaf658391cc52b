import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import type { SecureStorage } from '../platform'
import { normalizeDesktopRuntimeConfig } from './remote-runtime-config'
import { DesktopRemoteRuntimeManager } from './remote-runtime-manager'
import type { Shell } from '../shell'

const NO_ENCRYPTION: SecureStorage = {
  isAvailable: () => false,
  encrypt: refuse,
  decrypt: refuse,
}

function refuse(): never {
  throw new Error('secure storage is unavailable')
}

/** Connects this computer to the team as a remote runtime, as it was at the last run. Provides `shell.runtime`. */
export async function registerRemoteRuntime(shell: Shell) {
  const { platform, server, chat, channels, tray } = shell
  const manager = new DesktopRemoteRuntimeManager({
    configPath: join(platform.userDataFolder, 'remote-runtime.json'),
    currentServerUrl: server.getDesktopApiBaseUrl,
    workspaceBase: homedir(),
    deviceName: hostname(),
    encryption: platform.secureStorage ?? NO_ENCRYPTION,
    warn: (...details) => console.warn(...details),
  })
  shell.runtime = manager
  manager.onStateChanged((state) => {
    tray.setTrayMenu()
    chat.current()?.send('desktop:runtime-state-changed', state)
  })

  channels.handle('desktop:runtime-state', () => manager.runtimeState())
  channels.handle('desktop:configure-runtime', (_window, config) =>
    manager.configure(normalizeDesktopRuntimeConfig(config)),
  )
  channels.handle('desktop:set-runtime-paused', (_window, paused) => {
    if (typeof paused !== 'boolean') throw new Error('paused must be a boolean')
    return manager.setPaused(paused)
  })
  await manager.restore()
}
