/*
 * Brings the application up and connects its parts. `startShell` creates the shell and subscribes
 * to links, launches and closed windows, then takes the instance lock, waits for the platform and
 * runs `startUp`, which registers the handlers for the page before `openFirstWindow` shows it.
 * Deep links pass through a queue that holds them until the first window is dealt with. The shell
 * object is the shared state: registrations fill in its optional members during the start, so code
 * that may run earlier reads them with `?.`. An error from the lock onwards is reported, cleaned
 * up after, and ends the process with code 1.
 */
import { createApiProxy } from './server/api-proxy'
import { installAppProtocol } from './server/app-protocol'
import { registerAttention } from './window/attention'
import { registerBrowserPreviews } from './browser-preview'
import { focusWindow } from './window/chat-window'
import { createCrashLog, installMainProcessErrorHandlers } from './crash-log'
import { createShell, type ShellOptions } from './create-shell'
import { createDeepLinkQueue, deepLinkFromArgv, DESKTOP_PROTOCOL } from './server/deep-links'
import { registerMenuShortcuts } from './window/menu-shortcuts'
import { maybePromptAppleSiliconBuild } from './updates/native-build'
import type { Platform } from './platform'
import { registerRemoteIcons } from './remote-icon'
import { registerRemoteRuntime } from './remote-runtime/remote-runtime'
import { dispatchRendererNavigate } from './window/renderer-navigation'
import { isAllowedMainFramePermissionRequest } from './renderer-trust'
import {
  maybeSelfInstallMacOS,
  shouldPromptRunningInstall,
  showQuitRunningInstancePromptDetached,
} from './updates/self-install'
import { registerShellChannels } from './shell-channels'
import { registerSignIn } from './server/sign-in'
import { registerDesktopUpdates } from './updates/updates'

/** Runs the shell for the life of the process: one instance, one window, one server. */
export async function startShell(platform: Platform, options: ShellOptions) {
  // Installed first, so that an error while the shell is being created already meets these
  // handlers.
  const crashLog = createCrashLog(platform)
  installMainProcessErrorHandlers(crashLog)
  const proxy = createApiProxy(platform)
  // The callback uses `shell`, which this very statement declares. It may therefore run only after
  // `createShell` has returned, else reading `shell` throws.
  const { shell, trust } = createShell(platform, options, (window) => {
    window.onLeaveDocument(() => proxy.abortLiveUpstreamRequests())
    shell.menuShortcuts?.attach(window)
    shell.unsavedFiles.attach(window, shell.quit.isQuitting)
  })
  const { chat, links, quit, server, tray } = shell

  const deepLinks = createDeepLinkQueue((link) => void dispatchDeepLink(link))
  async function dispatchDeepLink(link: string) {
    // Window and focus come before the sign-in, so a link brings the application to the front even
    // if `signIn` is not provided.
    const window = await chat.ensureChatWindow()
    focusWindow(window)
    await shell.signIn?.handleDeepLink(link, {
      baseUrl: server.upstreamBaseUrl(),
      loadApp: () => chat.loadRendererEntry(window),
      loadLogin: (query) => dispatchRendererNavigate(window, `/login?${query}`),
    })
  }

  // Subscribed before the lock and `whenReady`, so that a link arriving during the start is queued
  // and not lost.
  platform.onOpenUrl(deepLinks.queueOrDispatchDeepLink)
  platform.onSecondLaunch((argv) => {
    const link = deepLinkFromArgv(argv)
    if (link) deepLinks.queueOrDispatchDeepLink(link)
    // Before start-up has finished, the window's page would find no channels. Start-up shows the window anyway.
    else if (deepLinks.isOpen()) void chat.revealChatWindow()
  })
  platform.onAllWindowsClosed(() => {
    // On macOS an application outlives its windows, as long as something can bring them back.
    if (platform.os !== 'mac' || !platform.createTray) platform.quit()
  })

  try {
    // A launch that is turned away never reaches `whenReady`, so its prompt has to come from a
    // separate process.
    if (!(await platform.acquireInstanceLock())) {
      if (shouldPromptRunningInstall(platform)) showQuitRunningInstancePromptDetached(platform)
      platform.quit()
      return
    }
    await platform.whenReady()
    await startUp()
  } catch (error) {
    // The exit comes last because it would cut off the report and the cleanup.
    await crashLog.reportStartupFailure(error)
    await quit.finishQuitCleanup()
    platform.exit(1)
  }

  async function startUp() {
    // True from this check or the next means that the process is about to end, so nothing further
    // is registered. A waiting link skips the self-install, whose restart would lose it.
    if (await maybePromptAppleSiliconBuild(platform, options.updateFeedUrl ?? '')) return
    if (!deepLinks.hasPending() && maybeSelfInstallMacOS(platform)) return
    platform.registerDeepLinks?.(DESKTOP_PROTOCOL)
    // An address that can't be used must stop the start here, not every request later.
    server.upstreamBaseUrl()
    // `baseUrl` gets the function and not its result, so the address can be asked for again after
    // a change of server.
    installAppProtocol(platform, {
      baseUrl: server.upstreamBaseUrl,
      rendererDir: options.rendererDir,
      proxy,
    })
    // `chat.current()` is undefined while no window is open. Without the check for undefined, a
    // request that has no window would then equal it and pass for the chat window's.
    platform.setPermissionRule(({ window, ...request }) =>
      isAllowedMainFramePermissionRequest(
        { ...request, isChatWindowContents: window !== undefined && window === chat.current() },
        trust,
      ),
    )
    platform.appendUserAgent(`TavroCloudDesktop/${platform.version}`)
    // Has to precede the first window, whose contents would otherwise get no link guards.
    platform.onContentsCreated((contents) => {
      if (contents.isWindow) links.attachExternalLinkGuards(contents)
      else links.attachGuestWindowOpenGuard(contents)
    })
    await registerRemoteRuntime(shell)
    tray.show()
    registerShellChannels(shell)
    registerBrowserPreviews(shell)
    registerRemoteIcons(shell)
    registerMenuShortcuts(shell)
    registerAttention(shell)
    registerSignIn(shell)
    registerDesktopUpdates(shell, options.updateFeedUrl)
    // Comes after the registrations, because the page calls these channels as soon as it runs and
    // `shell.updates` is read inside.
    await openFirstWindow()
    // Subscribed only now, so that an activation during the start can't open a second window.
    platform.onActivate(() => void chat.revealChatWindow())
    shell.rebuildAppMenu()
  }

  async function openFirstWindow() {
    // A user who comes back from signing in wants the application now, not a restart into its update.
    const linkWaits = deepLinks.hasPending() || deepLinkFromArgv(options.argv) !== undefined
    // With a link waiting, the recovery isn't even called. `whenPending` tells it about a link
    // that comes in while it is under way.
    const isInstalling =
      !linkWaits && ((await shell.updates?.recoverDesktopUpdate(deepLinks.whenPending)) ?? false)
    // Opened even when an install is under way, so that later launches are answered if it fails. A
    // queued link takes precedence over the one from the command line.
    const startupLink = deepLinks.open() ?? deepLinkFromArgv(options.argv)
    if (isInstalling) return
    // An install that failed at once has brought the window up already.
    const window = chat.current() ?? (await chat.openChatWindow(!startupLink))
    // With a link, the page is loaded below instead, so that the link is handed on only after
    // loading.
    if (!startupLink) return
    chat.loadRendererThen(
      window,
      () => chat.loadRendererEntry(window),
      () => void dispatchDeepLink(startupLink),
    )
  }
}
