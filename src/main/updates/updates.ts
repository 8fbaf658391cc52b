/*
 * Connects the update service to the application. State changes go out to the chat window and the
 * tray, and requests come back in through channels. A requested install first needs leave to
 * discard unsaved files; the service then calls back here for cleanup, or to undo the quit if a
 * restarting install fails.
 */
import { join } from 'node:path'
import type { Shell } from '../shell'
import { createUpdateService } from './update-service'

/** The application's own updates. Provides `shell.updates`. */
export function registerDesktopUpdates(shell: Shell, feed = '') {
  const { platform, channels, chat, quit, tray, unsavedFiles } = shell
  const feedUrl = feed.trim().replace(/(?<=.)\/*$/, '/')

  const updates = createUpdateService({
    client: platform.updateClient,
    feedUrl,
    settingsPath: join(platform.userDataFolder, 'desktop-updates.json'),
    currentVersion: platform.version,
    // The service already calls this while it is being created, before `updates` has a value, so
    // nothing here may use `updates`.
    onStateChanged(state) {
      chat.current()?.send('desktop:updates:state-changed', state)
      tray.setTrayUpdateVersion(state.status === 'downloaded' ? (state.latestVersion ?? '') : undefined)
    },
    async prepareToInstall() {
      quit.markQuitting()
      await quit.finishQuitCleanup()
    },
    markQuitting: quit.markQuitting,
    // The restore isn't awaited: the window comes back at once, and a failed restore is only
    // logged.
    installFailed() {
      quit.cancelQuit()
      shell.runtime
        ?.restore()
        .catch((error: unknown) =>
          console.warn('failed to restore desktop runtime after update failure', error),
        )
      void chat.revealChatWindow()
    },
    quit: platform.quit,
  })

  async function installDesktopUpdate() {
    return (await unsavedFiles.mayDiscard()) ? await updates.installDesktopUpdate() : updates.getUpdateState()
  }
  // The later key replaces the service's own install, which doesn't check for unsaved files.
  shell.updates = { ...updates, installDesktopUpdate }

  channels.handle('desktop:updates:get-info', () => ({
    version: platform.version,
    platform: process.platform,
    enabled: feedUrl !== '',
  }))
  channels.handle('desktop:updates:get-state', updates.getUpdateState)
  channels.handle('desktop:updates:check', updates.checkForUpdate)
  channels.handle('desktop:updates:set-auto-update', (_window, enabled) => updates.setAutoUpdate(enabled))
  channels.handle('desktop:updates:install', installDesktopUpdate)
}
