/*
 * Builds the parts of the shell, connects them, and returns them with the rules for which page to
 * trust. The parts reach each other through closures, and some of these name `unsavedFiles` or
 * `shell` above their declarations, so they may run only once those constants are assigned. The
 * runtime, the updates, the sign-in and the menu shortcuts aren't set here: they are looked up on
 * `shell` at each call, and optional chaining covers the time until they are provided.
 */
import { join } from 'node:path'
import { buildAppMenu } from './window/app-menu'
import { createChatWindows, DESKTOP_PRODUCT_NAME } from './window/chat-window'
import { createExternalLinks } from './window/external-links'
import { createPageChannels } from './page-channels'
import type { AppWindow, Platform } from './platform'
import { createQuitSequence } from './quit'
import { openRoute } from './window/renderer-navigation'
import { isTrustedRendererUrl, type RendererTrustOptions } from './renderer-trust'
import { createServerConnection } from './server/server-connection'
import type { Shell } from './shell'
import { createAppTray } from './window/tray'
import { createUnsavedFiles } from './window/unsaved-files'
import { createWindowStates } from './window/window-state'

export interface ShellOptions {
  /** The folder of the built page. */
  rendererDir: string
  /** The server's address as the build fixes it, or empty. */
  buildBaseUrl: string
  /** The download site, with the builds and the update feed. Without it, there are no updates. */
  updateFeedUrl?: string
  environment: Record<string, string | undefined>
  /** This launch's arguments: one may be a deep link. */
  argv: readonly string[]
}

export interface CreatedShell {
  shell: Shell
  trust: RendererTrustOptions
}

/** Creates the parts of the shell. `startShell` starts them. */
export function createShell(
  platform: Platform,
  { rendererDir, buildBaseUrl, environment }: ShellOptions,
  onWindowCreated: (window: AppWindow) => void,
): CreatedShell {
  const { packaged, userDataFolder } = platform
  // A packaged application ignores the variable. A blank one becomes an empty string, for which
  // `entryUrl` below falls back to the platform's own page.
  const devBaseUrl = packaged ? undefined : environment.TAVRO_DEV_PAGE_URL?.trim()
  const trust: RendererTrustOptions = {
    devBaseUrl,
    productionEntry: join(rendererDir, 'index.html'),
    hostedOrigin: platform.pageOrigin,
  }

  const server = createServerConnection({
    profilePath: join(userDataFolder, 'remote-profile.json'),
    packaged,
    buildBaseUrl,
    environment,
    // Must stay a closure: `unsavedFiles` is declared further down, and reading it at this point
    // would throw.
    mayChangeServer: () => unsavedFiles.mayDiscard(),
    // Waits until the runtime is restored but drops the result. Without a runtime it finishes at
    // once.
    onServerChanged: async () => void (await shell.runtime?.restore()),
  })
  const unsavedFiles = createUnsavedFiles(platform)
  const quit = createQuitSequence({
    platform,
    // Without a tray or a menu, a quit comes from a signal, or from a window that has asked the user already.
    confirmQuit: () => (platform.createTray && unsavedFiles.exist() ? unsavedFiles.mayDiscard() : undefined),
    stopRuntime: async () => void (await shell.runtime?.stop()),
    // Answers false as long as there are no updates, so the quit sequence always gets a boolean.
    installUpdate: async () => (await shell.updates?.installDesktopUpdateOnQuit()) ?? false,
  })
  const chat = createChatWindows({
    platform,
    windowStates: createWindowStates(join(userDataFolder, 'window-state.json')),
    entryUrl: devBaseUrl ? `${devBaseUrl.replace(/\/+$/, '')}/index.html` : `${platform.pageOrigin}/`,
    isQuitting: quit.isQuitting,
    onCreated: onWindowCreated,
  })
  const links = createExternalLinks({
    isTrustedRendererNavigation: (url) => isTrustedRendererUrl(url, trust),
    handOffOAuthNavigation: (navigation, url) =>
      shell.signIn?.handOffOAuthNavigation(navigation, url) ?? false,
    openExternal: platform.openExternal,
  })

  const openSettingsRoute = (route: string) => void openRoute(chat, route)

  const tray = createAppTray(platform, () => shell.runtime?.runtimeState(), {
    reveal: () => void chat.revealChatWindow(),
    installUpdate: () => void shell.updates?.installDesktopUpdate(),
    // The encoding keeps an id within one segment of the route: "a/b" becomes `/bot/a%2Fb`.
    openBotWorkspace: (botId) => void openRoute(chat, `/bot/${encodeURIComponent(botId)}`),
    openSettingsRoute,
    quit: platform.quit,
  })

  // From this assignment on, the closures above can use `shell`. Calling one of them earlier in
  // this function would throw a ReferenceError.
  const shell: Shell = {
    platform,
    server,
    chat,
    channels: createPageChannels(platform, chat.current, trust),
    links,
    tray,
    quit,
    unsavedFiles,
    rebuildAppMenu() {
      // Read once per build, so a changed accelerator shows up only after another call. The click
      // handler below, in contrast, looks up `menuShortcuts` when it runs.
      const closeAccelerator = shell.menuShortcuts?.closeAccelerator()
      const menu = buildAppMenu(platform.os, DESKTOP_PRODUCT_NAME, closeAccelerator, {
        openTavroSettings: () => openSettingsRoute('/settings'),
        closeCurrentTab: () => shell.menuShortcuts?.closeCurrentWorkspaceTab(),
      })
      platform.setApplicationMenu?.(menu)
    },
  }
  return { shell, trust }
}
