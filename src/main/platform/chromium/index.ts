import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { PageContents, PageSender, PermissionRequest, Platform, Preventable } from '..'
import { createSignal, emitPreventable } from '../signal'
import { hasDisplay } from './browser'
import { patientFetch } from './patient-fetch'
import { createCookieJar } from './cookie-jar'
import { defaultUserDataFolder, openExternal, registerDeepLinks, showItemInFolder } from './desktop'
import { acquireInstanceLock, type InstanceLock } from './instance-lock'
import { PAGE_ORIGIN } from './page-address'
import type { PageServer } from './page-server'
import { createSecureStorage, keyFromKeyring } from './secure-storage'
import type { ChromiumWindow, PermissionType } from './window'

const CLOSE_TIMEOUT_MS = 3000
/** The browser may take this long to report that the user has closed the window. */
const CLOSE_NEWS_MS = 1000

/** The permissions that the shell's rule may grant, with the browser's names for them. Full screen needs none here. */
const GRANTABLE: [Pick<PermissionRequest, 'permission' | 'mediaTypes'>, PermissionType][] = [
  [{ permission: 'clipboard-sanitized-write' }, 'clipboardSanitizedWrite'],
  [{ permission: 'media', mediaTypes: ['audio'] }, 'audioCapture'],
]

export interface ChromiumPlatformOptions {
  version: string
  /** The script that offers `window.api` to the page. */
  bridge: string
  argv: readonly string[]
  /** Replaces the user's own folder. The shell then registers no deep links and uses no keyring. */
  userDataFolder?: string
  /** Runs the browser without a display, for tests. */
  headless?: boolean
  exit?: (code: number) => void
}

export type ChromiumPlatform = Platform & { windows(): ChromiumWindow[] }

/**
 * The shell in Node, its window in the browser that this computer already has. There is no tray, badge, native menu
 * or child view. Without a keyring there is no secure storage either.
 */
export function createChromiumPlatform({
  version,
  bridge,
  argv,
  userDataFolder: ownFolder,
  headless = false,
  exit = process.exit,
}: ChromiumPlatformOptions): ChromiumPlatform {
  const userDataFolder = ownFolder ?? defaultUserDataFolder()
  let keptKey: Uint8Array | undefined
  const secureStorage = createSecureStorage(() => keptKey)
  const jar = createCookieJar(join(userDataFolder, 'cookies.json'), () => keptKey && secureStorage)
  const secondLaunch = createSignal<[argv: string[]]>()
  const beforeQuit = createSignal<[Preventable]>()
  const allWindowsClosed = createSignal()
  const contentsCreated = createSignal<[PageContents]>()
  const requestHandlers = new Map<string, (sender: PageSender, ...args: unknown[]) => unknown>()
  const windows = new Set<ChromiumWindow>()
  let lock: InstanceLock | undefined
  let launchedAt = -Infinity
  let isQuitting = false
  let isEnding = false
  let hasEnded = false
  let userAgentSuffix = ''
  let isPermitted: (request: PermissionRequest) => boolean = () => false
  let pageServer: Promise<PageServer> | undefined

  async function handleRequest(sender: PageSender, channel: string, args: unknown[]) {
    const handler = requestHandlers.get(channel)
    if (!handler) throw new Error(`No handler for "${channel}"`)
    return await handler(sender, ...args)
  }

  async function end(code: number) {
    if (isEnding) return
    isQuitting = isEnding = true
    // The browser writes the page's storage when it closes. A browser that hangs ends with this process.
    const closing = Promise.all([...windows].map((window) => window.end()))
    await Promise.race([closing, new Promise((resolve) => setTimeout(resolve, CLOSE_TIMEOUT_MS).unref())])
    await pageServer?.then(({ close }) => close()).catch(() => {})
    endNow(code)
  }

  function endNow(code: number) {
    if (hasEnded) return
    hasEnded = true
    jar.save()
    lock?.release()
    exit(code)
  }

  const platform: ChromiumPlatform = {
    os: process.platform === 'darwin' ? 'mac' : process.platform === 'win32' ? 'win' : 'linux',
    version,
    packaged: false,
    locale: Intl.DateTimeFormat().resolvedOptions().locale,
    userDataFolder,
    logFolder: join(userDataFolder, 'logs'),
    pageOrigin: PAGE_ORIGIN,
    windows: () => [...windows],

    async acquireInstanceLock() {
      mkdirSync(userDataFolder, { recursive: true, mode: 0o700 })
      lock = await acquireInstanceLock({
        userDataFolder,
        argv,
        onSecondLaunch(argv) {
          launchedAt = Date.now()
          secondLaunch.emit(argv)
        },
        // When all windows are closing, this instance is about to end: a second launch must start by itself.
        isEnding: () => isQuitting || (windows.size > 0 && [...windows].every((each) => each.isDestroyed())),
      })
      return lock !== undefined
    },
    onSecondLaunch: (listener) => void secondLaunch.on(listener),
    onOpenUrl() {}, // A link arrives as a second launch.
    // macOS hands links to application bundles only.
    ...(process.platform !== 'darwin' && !ownFolder && { registerDeepLinks }),
    isReady: () => true,
    async whenReady() {
      if (!ownFolder) keptKey = await keyFromKeyring()
    },
    onActivate() {},
    onAllWindowsClosed: (listener) => void allWindowsClosed.on(listener),
    onBeforeQuit: (listener) => void beforeQuit.on(listener),
    quit() {
      isQuitting = true
      if (!emitPreventable(beforeQuit, {})) void end(0)
    },
    exit: (code) => (isEnding ? endNow(code) : void end(code)),

    serve(handler, isBlocked) {
      // Loaded late, like the window below: a second launch needs neither, and ends sooner.
      pageServer = import('./page-server').then(({ startPageServer }) => startPageServer(handler, isBlocked))
      pageServer.catch(() => {}) // Opening the first window reports the failure.
    },
    async fetch(address, init) {
      const url = new URL(address)
      const headers = new Headers(init.headers)
      const cookies = jar.header(url)
      if (cookies) headers.set('Cookie', cookies)
      if (userAgentSuffix) {
        headers.set('User-Agent', `${headers.get('User-Agent') ?? 'Tavro'} ${userAgentSuffix}`)
      }
      // The browser accepts encodings that Node can't decode.
      headers.delete('Accept-Encoding')
      const response = await patientFetch(url, { ...init, headers, redirect: 'error' }).catch(explain)
      jar.store(url, response.headers.getSetCookie())
      return response
    },
    clearCookies: async (url) => jar.clear(new URL(url)),
    appendUserAgent: (text) => void (userAgentSuffix = text),

    async createWindow(options) {
      const { openChromiumWindow } = await import('./window')
      const server = await pageServer
      if (!server) throw new Error('nothing serves the page')
      const window = await openChromiumWindow({
        ...options,
        profileFolder: join(userDataFolder, 'browser'),
        headless,
        server,
        bridge,
        onRequest: handleRequest,
        permissions: (window) =>
          GRANTABLE.filter(([request]) =>
            isPermitted({ ...request, window, isMainFrame: true, requestingUrl: `${PAGE_ORIGIN}/` }),
          ).map(([, name]) => name),
      })
      windows.add(window)
      window.onClosed(() => {
        windows.delete(window)
        if (windows.size > 0) return
        // A user who closes the window and starts Tavro again at once wants a new window, though this instance still
        // runs.
        const isWanted = !isQuitting && (window.endingSince() ?? 0) - launchedAt < CLOSE_NEWS_MS
        // One start brings one window, however soon that is closed, too.
        launchedAt = -Infinity
        if (isWanted) secondLaunch.emit([])
        else allWindowsClosed.emit()
      })
      contentsCreated.emit(window.contents)
      return window
    },
    // The browser itself keeps its windows on the screen.
    workArea: () => ({ width: Infinity, height: Infinity }),
    onContentsCreated: (listener) => void contentsCreated.on(listener),
    handleRequest: (channel, handler) => void requestHandlers.set(channel, handler),
    setPermissionRule: (isAllowed) => void (isPermitted = isAllowed),

    notify(text, onClick) {
      const [window] = windows
      return window?.notify(text, onClick)
    },
    openExternal,
    showItemInFolder,
    async showMessage(box) {
      if (headless || !hasDisplay()) return box.cancelId
      const { showMessageBox } = await import('./message-box')
      return await showMessageBox(box)
    },
    secureStorage,
  }
  return platform
}

/** Node hides the reason of a failed request in its cause. */
function explain(error: unknown): never {
  const cause = error instanceof Error ? error.cause : undefined
  if (!(cause instanceof Error)) throw error
  throw cause.message
    ? cause
    : new Error((cause as NodeJS.ErrnoException).code ?? 'network failure', { cause })
}
