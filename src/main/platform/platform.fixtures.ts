import { tmpdir } from 'node:os'
import type { AppWindow, PageContents, PageSender, Platform, Preventable, WindowOptions } from '.'
import { createSignal, emitPreventable } from './signal'
import { temporaryFolder } from '../temporary-folder.fixtures'

/** A window that shows nothing. The test triggers its events. */
export function fakeWindow(options: Partial<WindowOptions> = {}) {
  const closing = createSignal<[Preventable]>()
  const closed = createSignal()
  const loaded = createSignal()
  let isLoading = false
  let isDestroyed = false
  let mayLeave: Parameters<NonNullable<AppWindow['onUnloadRefused']>>[0] = () => false
  const calls: string[] = []
  const sent: [channel: string, payload: unknown][] = []
  const window: AppWindow = {
    contents: { isWindow: true, onNavigation() {}, onWindowOpen() {} },
    async load(url) {
      isLoading = true
      calls.push(`load ${url}`)
    },
    isLoading: () => isLoading,
    send: (channel, payload) => void sent.push([channel, payload]),
    show: () => void calls.push('show'),
    focus: () => void calls.push('focus'),
    hide: () => void calls.push('hide'),
    maximize: () => void calls.push('maximize'),
    close() {
      if (emitPreventable(closing, {})) return
      isDestroyed = true
      closed.emit()
    },
    isDestroyed: () => isDestroyed,
    isFullScreen: () => false,
    onReadyToShow: (listener) => listener(),
    onLoaded: loaded.on,
    onLeaveDocument() {},
    onPlacementChanged() {},
    onFullScreenChanged() {},
    onClose: (listener) => void closing.on(listener),
    onClosed: (listener) => void closed.on(listener),
    onUnloadRefused(listener) {
      mayLeave = listener
    },
  }
  return {
    window,
    options,
    calls,
    sent,
    /** Lets the page object to being left. Answers whether it is left all the same when the user chooses `button`. */
    refuseUnload: (button: string) => mayLeave(({ buttons }) => buttons.indexOf(button)),
    finishLoading() {
      isLoading = false
      loaded.emit()
    },
  }
}

export type FakeWindow = ReturnType<typeof fakeWindow>

/** A desktop without a screen, with a folder of its own. */
export function fakePlatform(overrides: Partial<Platform> = {}) {
  const secondLaunch = createSignal<[string[]]>()
  const beforeQuit = createSignal<[Preventable]>()
  const allWindowsClosed = createSignal()
  const contentsCreated = createSignal<[PageContents]>()
  const handlers = new Map<string, (sender: PageSender, ...args: unknown[]) => unknown>()
  const windows: FakeWindow[] = []
  const exits: number[] = []

  const platform: Platform = {
    os: 'linux',
    version: '1.2.3',
    packaged: false,
    locale: 'en',
    userDataFolder: temporaryFolder(),
    logFolder: tmpdir(),
    pageOrigin: 'tavro-app://app',
    acquireInstanceLock: async () => true,
    onSecondLaunch: (listener) => void secondLaunch.on(listener),
    onOpenUrl() {},
    isReady: () => true,
    async whenReady() {},
    onActivate() {},
    onAllWindowsClosed: (listener) => void allWindowsClosed.on(listener),
    onBeforeQuit: (listener) => void beforeQuit.on(listener),
    quit() {
      if (!emitPreventable(beforeQuit, {})) exits.push(0)
    },
    exit: (code) => void exits.push(code),
    serve() {},
    fetch: async () => new Response(),
    async clearCookies() {},
    appendUserAgent() {},
    async createWindow(options) {
      const made = fakeWindow(options)
      windows.push(made)
      made.window.onClosed(() => {
        if (windows.every(({ window }) => window.isDestroyed())) allWindowsClosed.emit()
      })
      contentsCreated.emit(made.window.contents)
      return made.window
    },
    workArea: () => ({ width: 1920, height: 1080 }),
    onContentsCreated: (listener) => void contentsCreated.on(listener),
    handleRequest: (channel, handler) => void handlers.set(channel, handler),
    setPermissionRule() {},
    async openExternal() {},
    showItemInFolder() {},
    showMessage: async ({ cancelId }) => cancelId,
    ...overrides,
  }
  return {
    platform,
    /** All windows ever made. */
    windows,
    /** The exit code of each end of the process. */
    exits,
    launchAgain: secondLaunch.emit,
    /** A request as the page sends it. */
    request: async (sender: PageSender, channel: string, ...args: unknown[]) =>
      await handlers.get(channel)?.(sender, ...args),
  }
}
