import type { Shell } from './shell'

/** The page's requests about the window, the server and the tray. */
export function registerShellChannels({ channels, links, server, tray }: Shell) {
  channels.handle('window:close-self', (window) => window.close())
  channels.handle('desktop:is-fullscreen', (window) => window.isFullScreen())
  channels.handle('desktop:server-status', () => server.getDesktopServerStatus())
  channels.handle('desktop:probe-server', () => server.probeConfiguredServer())
  channels.handle('desktop:connect-server', (_window, baseUrl) => server.connectToServer(baseUrl))
  channels.handle('desktop:open-external-url', (_window, url) => links.openExternalUrl(url))
  channels.handle('desktop:set-tray-bots', (_window, bots) => tray.setTrayBots(bots))
}
