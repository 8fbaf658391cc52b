import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as setTimeoutAsync } from 'node:timers/promises'
import { type BrowserContext, type CDPSession, chromium, type Page } from 'playwright-core'
import type { AppWindow, Navigation, PageSender, Platform, WindowOptions } from '..'
import { asRecord, isRecord, parseJson } from '../../../shared/records'
import { writeJsonFile } from '../../json-file'
import { createSignal, emitPreventable } from '../signal'
import { findBrowser, hasDisplay } from './browser'
import { guardNavigations } from './navigation-guard'
import { showNotification } from './notification'
import { PAGE_ORIGIN, STARTING_PATH } from './page-address'
import type { PageServer } from './page-server'
import { followPlacement, refocusWhenRestored, reveal, setWindowState } from './placement'

/** Permissions under the browser's names. */
export type PermissionType = 'clipboardSanitizedWrite' | 'audioCapture' | 'notifications'

export interface ChromiumWindowOptions extends WindowOptions {
  profileFolder: string
  headless: boolean
  server: PageServer
  /** The page's side of the channels, run before any script of the page. */
  bridge: string
  /** The permissions that the page has all the time. */
  permissions: (window: AppWindow) => PermissionType[]
  onRequest: (sender: PageSender, channel: string, args: unknown[]) => Promise<unknown>
}

/**
 * The browser's "Save password?", "Translate?", its list of downloads and what was typed in a field before would lie
 * over the page. Without that list, a dialog has to say where a download goes.
 */
const PREFERENCES = {
  credentials_enable_service: false,
  // A site in the browser pane is a third party to the page, and needs its cookies and storage.
  profile: { password_manager_enabled: false, cookie_controls_mode: 0 },
  translate: { enabled: false },
  autofill: { profile_enabled: false },
  download: { prompt_for_download: true },
  download_bubble: { partial_view_enabled: false },
}

const FORMER_BROWSER_MS = 5000

/**
 * Never resolves. It answers an embedded frame that calls a binding: the browser would count a real answer as a click
 * in that frame.
 */
const unanswered = () => new Promise<never>(() => {})

/** Waits for the browser of a shell that was killed: it lives a moment longer, and saves the page's storage. */
async function formerBrowserEnded(folder: string) {
  for (let waited = 0; waited < FORMER_BROWSER_MS && isInUse(folder); waited += 100)
    await setTimeoutAsync(100)
}

/** Reads the browser's link `SingletonLock`, which names the computer and the process that use the profile. */
function isInUse(folder: string): boolean {
  try {
    const [, host, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(join(folder, 'SingletonLock'))) ?? []
    return host === hostname() && process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

/** A damaged disk may have left a file in the folder's place, which would stop every start. */
function makeFolder(path: string) {
  if (lstatSync(path, { throwIfNoEntry: false })?.isFile()) rmSync(path)
  mkdirSync(path, { recursive: true, mode: 0o700 })
}

/** Adds our preferences to those that the browser has stored. A damaged file counts as empty, as it does for the browser. */
function writePreferences(path: string) {
  const stored = existsSync(path) ? asRecord(parseJson(readFileSync(path, 'utf8'))) : {}
  const groups = Object.entries(PREFERENCES).map(([name, value]) => [
    name,
    isRecord(value) ? { ...asRecord(stored[name]), ...value } : value,
  ])
  writeJsonFile(path, { ...stored, ...Object.fromEntries(groups) })
}

async function prepareProfile(folder: string) {
  makeFolder(folder)
  makeFolder(join(folder, 'Default'))
  await formerBrowserEnded(folder)
  writePreferences(join(folder, 'Default', 'Preferences'))
  // This instance alone uses the profile; a lock left by a crash, or by another host name, would hang the start.
  for (const name of readdirSync(folder)) if (name.startsWith('Singleton')) rmSync(join(folder, name))
}

async function launch({ profileFolder, headless, server, width, height }: ChromiumWindowOptions) {
  const starting = chromium.launchPersistentContext(profileFolder, {
    executablePath: findBrowser(),
    headless,
    // The window's own size, and the system's own colours and motion.
    viewport: null,
    colorScheme: null,
    reducedMotion: null,
    forcedColors: null,
    contrast: null,
    // Tests run in containers, which often support no sandbox.
    chromiumSandbox: !headless && process.getuid?.() !== 0,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    ignoreDefaultArgs: ['--enable-automation', '--disable-popup-blocking'],
    args: [
      '--test-type',
      '--disable-blink-features=AutomationControlled',
      '--class=Tavro',
      // A bot's desktop on this computer can then be shown without a network, too.
      '--allow-loopback-in-peer-connection',
      // After a crash, only local storage knows of a payment under way. It would reach the disk seconds later.
      '--enable-aggressive-domstorage-flushing',
      `--window-size=${width},${height}`,
      ...server.browserArguments,
      `--app=${PAGE_ORIGIN}${STARTING_PATH}`,
    ],
  })
  return await starting.catch((cause: unknown) => {
    throw new Error('The browser did not start.', { cause })
  })
}

export interface ChromiumWindow extends AppWindow {
  /** Lets tests use the page as a user would. */
  readonly page: Page
  notify: NonNullable<Platform['notify']>
  /** When the window began to close, in milliseconds since the epoch. */
  endingSince(): number | undefined
  /** Closes the window and waits until the browser has saved everything. */
  end(): Promise<void>
}

/** Starts the browser with its one window. */
async function start(options: ChromiumWindowOptions) {
  await prepareProfile(options.profileFolder)
  const context = await launch(options)
  const [page] = context.pages()
  if (!page) throw new Error('the browser opened no window')
  const session = await context.newCDPSession(page)
  const placement = await followPlacement(session, { width: options.minWidth, height: options.minHeight })
  return { context, page, session, placement }
}

/** A window of the computer's own browser, without its tabs and address bar. */
export async function openChromiumWindow(options: ChromiumWindowOptions): Promise<ChromiumWindow> {
  const { server, bridge, permissions, headless, onRequest } = options
  if (!headless && !hasDisplay()) throw new Error('There is no display to open a window on.')
  const { context, page, session, placement } = await start(options)

  const navigation = createSignal<[Navigation]>()
  const windowOpen = createSignal<[url: string]>()
  const loaded = createSignal()
  const leaveDocument = createSignal()
  const closed = createSignal()
  let isLoading = false

  /** Gives the page these permissions and no others. Other origins have none. */
  const grant = (names: PermissionType[]) =>
    session.send('Browser.grantPermissions', { origin: PAGE_ORIGIN, permissions: names })

  let notifying: Promise<unknown> = Promise.resolve()
  /** Permits notifications only while `act` runs, one call at a time: the page may not show any by itself. */
  function withNotifications<Result>(act: () => Promise<Result>): Promise<Result> {
    const acting = notifying.then(async () => {
      await grant([...permissions(window), 'notifications'])
      return await act().finally(() => grant(permissions(window)))
    })
    notifying = acting.catch(() => {})
    return acting
  }

  let ending: Promise<void> | undefined
  let endingSince: number | undefined
  const end = () =>
    (ending ??= (async () => {
      endingSince = Date.now()
      // When the browser itself is closed, it cuts off what the page still has to save.
      await page.close().catch(() => {})
      await context.close().catch(() => {})
      closed.emit()
    })())

  const window: ChromiumWindow = {
    page,
    end,
    endingSince: () => endingSince,
    contents: {
      isWindow: true,
      onNavigation: (listener) => void navigation.on(listener),
      onWindowOpen: (listener) => void windowOpen.on(listener),
    },
    async load(url) {
      isLoading = true
      await grant(permissions(window))
      await page.goto(url, { waitUntil: 'commit' }).catch((error: unknown) => {
        // The user may have kept the page because of unsaved files.
        isLoading = false
        throw error
      })
    },
    isLoading: () => isLoading,
    send(channel, payload) {
      page
        .evaluate(([name, value]) => globalThis.__tavroReceive?.(name, value), [channel, payload] as const)
        .catch(() => {}) // The document went away meanwhile.
    },
    show() {}, // The window was never hidden.
    notify: (text, onClick) => showNotification(page, text, onClick, withNotifications),
    focus: () => void reveal(session, page).catch(() => {}),
    hide: () => void setWindowState(session, 'minimized').catch(() => {}),
    maximize: () => void setWindowState(session, 'maximized').catch(() => {}),
    close: () => void end(),
    isDestroyed: () => ending !== undefined,
    isFullScreen: () => placement.isFullScreen(),
    onReadyToShow: (listener) => queueMicrotask(listener),
    onLoaded: loaded.on,
    onLeaveDocument: (listener) => void leaveDocument.on(listener),
    onPlacementChanged: (listener) => void placement.changed.on(listener),
    onFullScreenChanged: (listener) => void placement.fullScreenChanged.on(listener),
    onClose() {}, // The browser's window can't be kept open.
    onClosed: (listener) => void closed.on(listener),
  }

  page.on('load', () => {
    // The empty page of the launch may load late. It isn't the application's.
    if (page.url().endsWith(STARTING_PATH)) return
    // "Back" would lead to the empty page of the launch.
    if (isLoading) session.send('Page.resetNavigationHistory').catch(() => {})
    isLoading = false
    loaded.emit()
  })
  page.on('crash', () => {
    console.error('The page of Tavro has crashed, so its window closes. Start Tavro again.')
    void end()
  })
  page.on('close', end)
  context.on('close', end)
  context.on('page', (popup) => {
    windowOpen.emit(popup.url())
    popup.close().catch(() => {})
  })
  if (!headless) await leaveToThePerson(context, page)

  await context.addCookies([
    { ...server.cookie, url: PAGE_ORIGIN, httpOnly: true, secure: true, sameSite: 'Strict' },
  ])
  await session.send('Browser.grantPermissions', { permissions: [] })
  await page.exposeBinding('__tavroRequest', async ({ frame }, channel: string, args: unknown[]) => {
    if (frame !== page.mainFrame()) return unanswered()
    const sender = { window, frame: { url: frame.url(), isMainFrame: true } }
    try {
      return { value: await onRequest(sender, channel, args) }
    } catch (error) {
      return { error: error instanceof Error ? error.message : String(error) }
    }
  })
  await page.exposeBinding('__tavroWindowOpen', ({ frame }, url: string) =>
    frame === page.mainFrame() ? windowOpen.emit(url) : unanswered(),
  )
  await page.addInitScript(bridge)
  await guardNavigations(context, page, session, (target) => {
    if (emitPreventable(navigation, target)) return 'stay'
    if (target.isMainFrame) leaveDocument.emit()
    return 'go'
  })
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  if (!headless) followRealFocus(page, session)
  if (!headless && process.platform === 'linux') {
    refocusWhenRestored(session, page).catch(() => {}) // The window has closed.
  }
  return window
}

/** An automated browser answers the page's dialogs itself and deletes downloads. Here, both are left to the user. */
async function leaveToThePerson(context: BrowserContext, page: Page) {
  page.on('dialog', () => {})
  const browser = await context.browser()?.newBrowserCDPSession()
  await browser?.send('Browser.setDownloadBehavior', { behavior: 'default' })
}

/**
 * In an automated browser, each new document believes that it always has the focus, and gets no blur event. A session
 * can only switch off what it has switched on itself.
 */
function followRealFocus(page: Page, session: CDPSession) {
  page.on('domcontentloaded', () => {
    for (const enabled of [true, false]) {
      session.send('Emulation.setFocusEmulationEnabled', { enabled }).catch(() => {}) // The window has closed.
    }
  })
}
