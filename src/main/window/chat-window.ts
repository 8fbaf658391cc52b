import type { AppWindow, Platform, WindowOptions } from '../platform'
import { CHAT_DEFAULTS, type createWindowStates } from './window-state'

export const DESKTOP_PRODUCT_NAME = 'Tavro'

/** On macOS the page draws the title bar itself. */
function macWindowChromeOptions(
  os: Platform['os'],
  tabbingIdentifier: string,
): Pick<WindowOptions, 'macChrome'> {
  return os === 'mac' ? { macChrome: { buttons: { x: 14, y: 13 }, tabbingIdentifier } } : {}
}

export function focusWindow(window: AppWindow) {
  window.focus()
}

export interface ChatWindowOptions {
  platform: Platform
  windowStates: ReturnType<typeof createWindowStates>
  entryUrl: string
  isQuitting: () => boolean
  /** Called for each new main window, before it loads anything. */
  onCreated: (window: AppWindow) => void
}

export type ChatWindow = ReturnType<typeof createChatWindows>

/** The one main window: made when it is needed, hidden when it is closed. */
export function createChatWindows({
  platform,
  windowStates,
  entryUrl,
  isQuitting,
  onCreated,
}: ChatWindowOptions) {
  let chatWindow: AppWindow | undefined
  let opening: Promise<AppWindow> | undefined

  async function createChatWindow(loadInitially = true): Promise<AppWindow> {
    const window = await platform.createWindow({
      ...windowStates.rememberedWindowOptions(CHAT_DEFAULTS, platform.workArea()),
      ...macWindowChromeOptions(platform.os, 'tavro-chat'),
      title: DESKTOP_PRODUCT_NAME,
    })
    chatWindow = window
    windowStates.attachWindowStatePersistence(window)
    window.onFullScreenChanged((fullScreen) => window.send('desktop:fullscreen-changed', fullScreen))
    window.onReadyToShow(() => {
      windowStates.restoreWindowMaximized(window)
      window.show()
    })
    window.onClose((event) => {
      // Without a tray the user could not bring a hidden window back.
      if (isQuitting() || !platform.createTray) return
      event.preventDefault()
      window.hide()
    })
    window.onClosed(() => {
      if (chatWindow === window) chatWindow = undefined
    })
    onCreated(window)
    if (loadInitially) loadRendererEntry(window)
    return window
  }

  /** Callers share a window that is still being made, so that there are never two. */
  function openChatWindow(loadInitially = true): Promise<AppWindow> {
    opening ??= createChatWindow(loadInitially).finally(() => (opening = undefined))
    return opening
  }

  async function ensureChatWindow(): Promise<AppWindow> {
    return chatWindow && !chatWindow.isDestroyed() ? chatWindow : await openChatWindow()
  }

  async function revealChatWindow() {
    focusWindow(await ensureChatWindow())
  }

  function loadRendererEntry(window: AppWindow) {
    window.load(entryUrl).catch((error: unknown) => console.error('failed to load the page', error))
  }

  function loadRendererThen(window: AppWindow, load: () => void, afterLoad: () => void) {
    const stop = window.onLoaded(() => {
      stop()
      if (!window.isDestroyed()) afterLoad()
    })
    load()
  }

  return {
    /** The main window, if there is one now. */
    current: () => (chatWindow?.isDestroyed() ? undefined : chatWindow),
    openChatWindow,
    ensureChatWindow,
    revealChatWindow,
    loadRendererEntry,
    loadRendererThen,
  }
}
