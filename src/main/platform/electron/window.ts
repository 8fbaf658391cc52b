import { BrowserWindow, dialog, type WebContents, type WebFrameMain } from 'electron'
import type { AppWindow, MessageBox, PageContents, WindowOptions } from '..'

const PLACEMENT_DELAY_MS = 150
/** The shortest time between two starts of a page that crashes again and again. */
const LEAST_LIFE_MS = 5000
/** The application's own frames never lie deeper. */
const MAX_ANCESTORS = 16
/** Chromium's code for a load that another one has replaced. */
const ABORTED = -3

/** The shell's windows by the contents that send its requests: a view inside a window has contents of its own. */
const windows = new WeakMap<WebContents, AppWindow>()

export const windowOf = (contents: WebContents | null) => (contents ? windows.get(contents) : undefined)

export const messageOptions = ({ type, message, detail, buttons, cancelId }: MessageBox) => ({
  type,
  message,
  detail,
  buttons,
  cancelId,
  defaultId: 0,
})

export function openElectronWindow(
  { macChrome, ...options }: WindowOptions,
  { preload, icon }: { preload: string; icon: string },
): AppWindow {
  const browserWindow = new BrowserWindow({
    ...options,
    ...(macChrome && {
      titleBarStyle: 'hidden',
      trafficLightPosition: macChrome.buttons,
      tabbingIdentifier: macChrome.tabbingIdentifier,
    }),
    icon,
    show: false,
    autoHideMenuBar: process.platform !== 'win32',
    webPreferences: { preload, sandbox: true, contextIsolation: true, nodeIntegration: false },
  })
  if (process.platform === 'win32') browserWindow.setMenuBarVisibility(false)

  const { webContents } = browserWindow
  // Electron's `isLoading()` counts every frame, and is still true when "did-finish-load" is emitted.
  let isLoading = false
  webContents.on('did-navigate', () => (isLoading = true))
  webContents.on('did-finish-load', () => (isLoading = false))
  webContents.on('did-fail-load', (_event, code, _text, _url, isMainFrame) => {
    if (isMainFrame && code !== ABORTED) isLoading = false
  })
  let loadedAt = 0
  webContents.on('render-process-gone', (_event, { reason }) => {
    if (reason === 'clean-exit') return
    // A page that crashes at every start must not keep the computer busy.
    const wait = Math.max(0, loadedAt + LEAST_LIFE_MS - Date.now())
    setTimeout(() => {
      if (browserWindow.isDestroyed()) return
      loadedAt = Date.now()
      webContents.reload()
    }, wait)
  })
  const window: AppWindow = {
    contents: describeContents(webContents, true),
    keys: {
      onKey(listener) {
        webContents.on('before-input-event', (event, input) =>
          listener({
            key: input.key,
            code: input.code,
            ctrlKey: input.control,
            metaKey: input.meta,
            altKey: input.alt,
            shiftKey: input.shift,
            isAutoRepeat: input.isAutoRepeat,
            isComposing: input.isComposing,
            preventDefault: () => event.preventDefault(),
          }),
        )
      },
      setIgnoreMenuShortcuts: (ignore) => webContents.setIgnoreMenuShortcuts(ignore),
      isSubframeFocused: () => Boolean(webContents.focusedFrame?.parent),
    },
    load(url) {
      isLoading = true
      return browserWindow.loadURL(url)
    },
    isLoading: () => isLoading,
    send: (channel, payload) => webContents.send(channel, payload),
    show: () => browserWindow.show(),
    focus() {
      if (browserWindow.isMinimized()) browserWindow.restore()
      browserWindow.show()
      browserWindow.focus()
    },
    hide: () => browserWindow.hide(),
    close: () => browserWindow.close(),
    maximize: () => browserWindow.maximize(),
    isDestroyed: () => browserWindow.isDestroyed(),
    isFullScreen: () => browserWindow.isFullScreen(),
    onReadyToShow: (listener) => void browserWindow.once('ready-to-show', listener),
    onLoaded(listener) {
      webContents.on('did-finish-load', listener)
      return () => void webContents.off('did-finish-load', listener)
    },
    onLeaveDocument(listener) {
      // "did-navigate" comes only for the main frame, and only with the new document. Before that, the navigation may
      // still be refused.
      webContents.on('did-navigate', listener)
    },
    onPlacementChanged(listener) {
      let timer: NodeJS.Timeout | undefined
      const report = () => {
        clearTimeout(timer)
        if (browserWindow.isDestroyed()) return
        const { width, height } = browserWindow.getNormalBounds()
        listener({ width, height, maximized: browserWindow.isMaximized() })
      }
      const reportSoon = () => {
        clearTimeout(timer)
        timer = setTimeout(report, PLACEMENT_DELAY_MS)
      }
      browserWindow.on('resize', reportSoon)
      browserWindow.on('maximize', reportSoon)
      browserWindow.on('unmaximize', reportSoon)
      browserWindow.on('close', report)
    },
    onFullScreenChanged(listener) {
      browserWindow.on('enter-full-screen', () => listener(true))
      browserWindow.on('leave-full-screen', () => listener(false))
    },
    onClose: (listener) => void browserWindow.on('close', listener),
    onClosed: (listener) => void browserWindow.on('closed', listener),
    onUnloadRefused(mayLeave) {
      const askAndWait = (box: MessageBox) => dialog.showMessageBoxSync(browserWindow, messageOptions(box))
      webContents.on('will-prevent-unload', (event) => {
        // Preventing this event overrides the page's objection.
        if (mayLeave(askAndWait)) event.preventDefault()
        // The page stays, so no other one loads.
        else isLoading = false
      })
    },
  }
  windows.set(webContents, window)
  return window
}

export function describeContents(webContents: WebContents, isWindow: boolean): PageContents {
  return {
    isWindow,
    onNavigation(listener) {
      const topLevel = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) =>
        listener({
          url: event.url,
          isMainFrame: event.isMainFrame,
          preventDefault: () => event.preventDefault(),
        })
      webContents.on('will-navigate', topLevel)
      webContents.on('will-redirect', topLevel)
      webContents.on('will-frame-navigate', (event) => {
        if (event.isMainFrame) return // Reported by the two listeners above.
        listener({
          url: event.url,
          isMainFrame: false,
          frameUrl: event.frame?.url,
          initiatorUrl: event.initiator?.url,
          ancestorUrls: ancestorsOf(event.frame),
          preventDefault: () => event.preventDefault(),
        })
      })
    },
    onWindowOpen(listener) {
      webContents.setWindowOpenHandler(({ url }) => {
        listener(url)
        return { action: 'deny' }
      })
    },
  }
}

/** The addresses from the frame's parent up to, not including, the main frame. */
function ancestorsOf(frame: WebFrameMain | null): string[] {
  const urls: string[] = []
  for (let parent = frame?.parent; parent?.parent && urls.length < MAX_ANCESTORS; parent = parent.parent) {
    urls.push(parent.url)
  }
  return urls
}
