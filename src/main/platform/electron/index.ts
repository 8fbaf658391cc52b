/*
 * Gathers Electron's application, session, window, dialog and update functions into one `Platform`
 * object. The name and the scheme privileges are set while it is being built, before Electron is
 * ready; members that use the session or the screen have to wait until it is. The shell's
 * requests, cookies and permission rules all go through the default session. Windows come from
 * `openElectronWindow`, and `windowOf` later maps the contents behind a request back to them.
 */
import { join } from 'node:path'
import {
  app,
  BrowserWindow,
  dialog,
  ipcMain,
  Menu,
  nativeImage,
  net,
  Notification,
  protocol,
  safeStorage,
  screen,
  session,
  shell,
  Tray,
} from 'electron'
import electronUpdater from 'electron-updater'
import type { MacInstall, Platform } from '..'
import { APP_ORIGIN, APP_SCHEME } from '../../addresses'
import { childViews } from './child-views'
import { fetchStreaming, type Network } from './fetch'
import { createUpdateClient } from './update-client'
import { describeContents, messageOptions, openElectronWindow, windowOf } from './window'

const isMac = process.platform === 'darwin'

/**
 * Electron accepts this once, and only before it is ready, so further schemes belong in this
 * array. `standard` is what makes relative addresses resolve under the scheme.
 */
function registerAppSchemePrivileges() {
  protocol.registerSchemesAsPrivileged([
    { scheme: APP_SCHEME, privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true } },
  ])
}

const resource = (name: string) =>
  join(app.isPackaged ? process.resourcesPath : join(app.getAppPath(), 'build'), name)

/**
 * Built on every system, but the macOS calls sit behind a getter and functions, so none runs until
 * a member is used.
 */
const macInstall: MacInstall = {
  get isTranslated() {
    return app.runningUnderARM64Translation
  },
  resourcesFolder: process.resourcesPath,
  isInApplicationsFolder: () => app.isInApplicationsFolder(),
  moveToApplicationsFolder: (mayReplace) =>
    app.moveToApplicationsFolder({
      // Electron also reports a copy that merely exists, which gives `mayReplace(false)`.
      // Answering false here gives up the move.
      conflictHandler: (conflict) => mayReplace(conflict === 'existsAndRunning'),
    }),
  showMessageAndWait: (box) => dialog.showMessageBoxSync(messageOptions(box)),
}

/** The platform of the packaged application. Create it before Electron is ready. */
export function createElectronPlatform({ preload }: { preload: string }): Platform {
  // Has to come before `getPath('userData')` below, since Electron's default folder is named after
  // the application.
  app.setName('Tavro')
  app.setAppUserModelId('ai.tavro.desktop')
  registerAppSchemePrivileges()
  const icon = resource('icon.png')
  const pages = () => session.defaultSession
  // Spread after the caller's options, so these win: an `init` with `redirect: 'follow'` still
  // fails on a redirect.
  const policy = { credentials: 'include', redirect: 'error' } as const
  const network: Network = {
    // The session would keep the server's answers in its cache on disk.
    fetch: (url, init) => pages().fetch(url, { ...init, ...policy, cache: 'no-store' }),
    request: (options) => net.request({ ...options, ...policy, session: pages() }),
  }

  return {
    os: isMac ? 'mac' : process.platform === 'win32' ? 'win' : 'linux',
    version: app.getVersion(),
    packaged: app.isPackaged,
    get locale() {
      // Before the application is ready, `getLocale()` always answers English.
      return app.isReady() ? app.getLocale() : (app.getPreferredSystemLanguages()[0] ?? 'en')
    },
    userDataFolder: app.getPath('userData'),
    logFolder: app.getPath('logs'),
    pageOrigin: APP_ORIGIN,

    acquireInstanceLock: async () => app.requestSingleInstanceLock(),
    onSecondLaunch: (listener) => void app.on('second-instance', (_event, argv) => listener(argv)),
    // macOS may deliver a link before Electron is ready, so register early. Preventing the default
    // tells Electron that the link is dealt with.
    onOpenUrl(listener) {
      app.on('open-url', (event, url) => {
        event.preventDefault()
        listener(url)
      })
    },
    registerDeepLinks(scheme) {
      if (app.isPackaged) app.setAsDefaultProtocolClient(scheme)
      // A checkout runs inside Electron's own program, which has to be told what to start.
      else app.setAsDefaultProtocolClient(scheme, process.execPath, [app.getAppPath()])
    },
    isReady: () => app.isReady(),
    async whenReady() {
      await app.whenReady()
      if (!app.isPackaged) app.dock?.setIcon(icon)
    },
    onActivate: (listener) => void app.on('activate', listener),
    // Once a listener is registered, Electron no longer quits by itself after the last window has
    // closed.
    onAllWindowsClosed: (listener) => void app.on('window-all-closed', listener),
    onBeforeQuit: (listener) => void app.on('before-quit', listener),
    quit: () => app.quit(),
    exit: (code) => app.exit(code),

    // Call it once: Electron keeps one `onBeforeRequest` listener per session and refuses a second
    // handler for a scheme. No address filter is given, so `isBlocked` is also asked about
    // requests to other servers.
    serve(handler, isBlocked) {
      pages().webRequest.onBeforeRequest((details, callback) => callback({ cancel: isBlocked(details) }))
      pages().protocol.handle(APP_SCHEME, handler)
    },
    fetch: (url, init) => fetchStreaming(network, url, init),
    // Removal works by address and name, hence the lookup first. The flush writes the removal to
    // disk without waiting for Chromium's delayed write.
    async clearCookies(url) {
      const { cookies } = pages()
      const found = await cookies.get({ url })
      await Promise.all(found.map(({ name }) => cookies.remove(url, name)))
      await cookies.flushStore()
    },
    // Adds to the present value, so a second call appends a second text. Existing contents keep
    // their old user agent.
    appendUserAgent: (text) => pages().setUserAgent(`${pages().getUserAgent()} ${text}`),

    createWindow: async (options) => openElectronWindow(options, { preload, icon }),
    workArea: () => screen.getPrimaryDisplay().workAreaSize,
    // A window's contents are announced twice, first with `isWindow` false, then true; a view's
    // contents only the first way.
    onContentsCreated(listener) {
      // Both events come for a window; its guards then replace those of a guest.
      app.on('web-contents-created', (_event, contents) => listener(describeContents(contents, false)))
      app.on('browser-window-created', (_event, window) =>
        listener(describeContents(window.webContents, true)),
      )
    },
    // A channel takes one handler; registering a second throws. `window` is undefined for contents
    // that `openElectronWindow` didn't register, such as those of a view.
    handleRequest(channel, handler) {
      ipcMain.handle(channel, ({ sender, senderFrame }, ...args: unknown[]) =>
        handler(
          {
            window: windowOf(sender),
            frame: senderFrame
              ? { url: senderFrame.url, isMainFrame: senderFrame.parent === null }
              : undefined,
          },
          ...args,
        ),
      )
    },
    setPermissionRule(isAllowed) {
      pages().setPermissionRequestHandler((contents, permission, callback, details) =>
        callback(
          isAllowed({
            window: windowOf(contents),
            isMainFrame: details.isMainFrame,
            permission,
            mediaTypes: 'mediaTypes' in details ? details.mediaTypes : undefined,
            requestingUrl: details.requestingUrl,
          }),
        ),
      )
      // Answers Chromium's synchronous checks by the same rule as the requests above. A check
      // names at most one medium, so 'video' becomes ['video'], and its contents may be null,
      // hence the fallbacks for the address.
      pages().setPermissionCheckHandler((contents, permission, _origin, details) =>
        isAllowed({
          window: windowOf(contents),
          isMainFrame: details.isMainFrame,
          permission,
          mediaTypes: details.mediaType && [details.mediaType],
          requestingUrl: details.requestingUrl ?? contents?.mainFrame.url ?? '',
        }),
      )
    },

    openExternal: (url) => shell.openExternal(url),
    showItemInFolder: (path) => shell.showItemInFolder(path),
    // Before Electron is ready only the plain error box works. It offers no choice, so the caller
    // gets `cancelId`, as if the user had pressed Escape.
    async showMessage(box) {
      if (app.isReady()) return (await dialog.showMessageBox(messageOptions(box))).response
      dialog.showErrorBox(box.message, box.detail)
      return box.cancelId
    },
    notify: (text, onClick) => {
      if (!Notification.isSupported()) return undefined
      const notification = new Notification(text)
      notification.on('click', onClick)
      notification.show()
      return () => notification.close()
    },
    setBadgeCount: (count) => void app.setBadgeCount(count),
    createTray(tooltip, onClick) {
      const size = isMac ? 18 : 24
      const image = nativeImage
        .createFromPath(resource('tray-icon.png'))
        .resize({ width: size, height: size })
      // macOS draws a template image from its alpha channel alone, to suit a light or dark menu
      // bar.
      image.setTemplateImage(isMac)
      const tray = new Tray(image)
      tray.setToolTip(tooltip)
      tray.on('click', onClick)
      tray.on('right-click', onClick)
      return {
        setMenu: (items) => tray.setContextMenu(Menu.buildFromTemplate(items)),
        popUp: () => tray.popUpContextMenu(),
      }
    },
    // A new application menu is put on the open windows too, so on Windows their bars are hidden
    // again. Later windows hide theirs in `openElectronWindow`.
    setApplicationMenu(items) {
      Menu.setApplicationMenu(Menu.buildFromTemplate(items))
      if (process.platform !== 'win32') return
      for (const window of BrowserWindow.getAllWindows()) window.setMenuBarVisibility(false)
    },
    // A focused window that `openElectronWindow` didn't make has no entry in `windowOf`, so the
    // `BrowserWindow` itself is answered.
    focusedWindow() {
      const focused = BrowserWindow.getFocusedWindow()
      return focused ? (windowOf(focused.webContents) ?? focused) : undefined
    },
    childViews,
    secureStorage: {
      // On Linux without a keyring, Electron encrypts with a key that everybody knows.
      isAvailable: () =>
        safeStorage.isEncryptionAvailable() &&
        (process.platform !== 'linux' || safeStorage.getSelectedStorageBackend() !== 'basic_text'),
      encrypt: (text) => safeStorage.encryptString(text),
      decrypt: (bytes) => safeStorage.decryptString(Buffer.from(bytes)),
    },
    ...(isMac && app.isPackaged && { macInstall }),
    updateClient: createUpdateClient(electronUpdater.autoUpdater, app.isPackaged),
  }
}
