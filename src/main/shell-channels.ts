import type { Shell } from './shell'

/** The page's requests about the window, the server and the tray. */
export function registerShellChannels({ platform, channels, links, server, tray, unsavedFiles }: Shell) {
  channels.handle('window:close-self', async (window) => {
    // With a tray the window only hides, and keeps its edits.
    if (platform.createTray || (await unsavedFiles.mayDiscard())) window.close()
  })
  channels.handle('window:set-unsaved-files', (window, exist) => unsavedFiles.set(window, exist === true))
  channels.handle('desktop:is-fullscreen', (window) => window.isFullScreen())
  channels.handle('desktop:server-status', () => server.getDesktopServerStatus())
  channels.handle('desktop:probe-server', () => server.probeConfiguredServer())
  channels.handle('desktop:connect-server', (_window, baseUrl) => server.connectToServer(baseUrl))
  channels.handle('desktop:open-external-url', (_window, url) => links.openExternalUrl(url))
  channels.handle('desktop:set-tray-bots', (_window, bots) => tray.setTrayBots(bots))
}
