import type { KeyPress } from '../../shared/keyboard-combo'

/** An event whose usual consequence the listener may call off. */
export interface Preventable {
  preventDefault(): void
}

export interface Size {
  width: number
  height: number
}

export interface Rectangle extends Size {
  x: number
  y: number
}

export interface WindowOptions extends Size {
  minWidth: number
  minHeight: number
  title: string
  /** macOS: the page draws the title bar, the system only its three buttons. */
  macChrome?: { buttons: { x: number; y: number }; tabbingIdentifier: string }
}

export interface WindowPlacement extends Size {
  maximized: boolean
}

/** A navigation that a page, or a frame in it, is about to make. */
export interface Navigation extends Preventable {
  readonly url: string
  readonly isMainFrame: boolean
  /**
   * For a sub-frame: its present address, that of the frame that started the navigation, and its parents below the main
   * frame.
   */
  readonly frameUrl?: string
  readonly initiatorUrl?: string
  readonly ancestorUrls?: readonly string[]
}

/** Something that shows a web page: a window's own contents, or a view inside a window. */
export interface PageContents {
  readonly isWindow: boolean
  onNavigation(listener: (navigation: Navigation) => void): void
  /** The page wants a new window. It never gets one; the listener learns the address. */
  onWindowOpen(listener: (url: string) => void): void
}

/** A key that was pressed or released, before the page or the native menu gets it. */
export interface WindowKey extends Preventable, KeyPress {
  readonly isAutoRepeat: boolean
  readonly isComposing: boolean
}

export interface WindowKeys {
  onKey(listener: (key: WindowKey) => void): void
  /** While true, the menu's accelerators don't fire and every key is the page's. */
  setIgnoreMenuShortcuts(ignore: boolean): void
  isSubframeFocused(): boolean
}

export interface AppWindow {
  readonly contents: PageContents
  /** Present where a native menu takes keys as well. */
  readonly keys?: WindowKeys
  load(url: string): Promise<void>
  isLoading(): boolean
  /** Sends an event to the page. It is lost while the page doesn't listen yet. */
  send(channel: string, payload: unknown): void
  show(): void
  /** Restores a minimised window, shows it and gives it the keyboard. */
  focus(): void
  hide(): void
  close(): void
  maximize(): void
  isDestroyed(): boolean
  isFullScreen(): boolean
  onReadyToShow(listener: () => void): void
  onLoaded(listener: () => void): () => void
  /** The main frame leaves its document; a navigation within the document doesn't count. */
  onLeaveDocument(listener: () => void): void
  onPlacementChanged(listener: (placement: WindowPlacement) => void): void
  onFullScreenChanged(listener: (fullScreen: boolean) => void): void
  /** The user or the page closes the window. Not every desktop lets us prevent it. */
  onClose(listener: (event: Preventable) => void): void
  onClosed(listener: () => void): void
  /**
   * Called when the page objects to being left, on desktops that don't ask the user themselves. The listener may ask
   * with `askAndWait`, which blocks the process, and answers whether to leave the page all the same.
   */
  onUnloadRefused?(listener: (askAndWait: (box: MessageBox) => number) => boolean): void
}

/** The window and frame that sent a request over a page channel. A frame that has gone meanwhile is missing. */
export interface PageSender {
  readonly window?: AppWindow
  readonly frame?: { readonly url: string; readonly isMainFrame: boolean }
}

/** A request to the application's own address, with the frame that makes it as far as it is known. */
export interface PageRequest {
  readonly url: string
  readonly frame?: { readonly origin: string; readonly top?: { readonly origin: string } | null } | null
}

export interface PermissionRequest {
  readonly window?: AppWindow
  readonly isMainFrame: boolean
  readonly permission: string
  /** "audio" and "video", for the permission "media". */
  readonly mediaTypes?: readonly string[]
  readonly requestingUrl: string
}

export interface MenuItem {
  label?: string
  type?: 'normal' | 'separator'
  /** A standard item of the system, with its own label and accelerator. */
  role?: MenuRole
  accelerator?: string
  enabled?: boolean
  visible?: boolean
  submenu?: MenuItem[]
  click?: () => void
}

export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen'
  | 'minimize'

export interface Tray {
  setMenu(items: MenuItem[]): void
  popUp(): void
}

export interface MessageBox {
  type: 'error' | 'warning' | 'info' | 'question'
  message: string
  detail: string
  buttons: string[]
  /** Index of the button that Escape stands for. */
  cancelId: number
}

export interface SecureStorage {
  isAvailable(): boolean
  encrypt(text: string): Uint8Array
  decrypt(bytes: Uint8Array): string
}

/** A native view over a window's page. It starts hidden. */
export interface ChildView {
  readonly contents: PageContents
  /** Resolves when the page has arrived, which may still load what belongs to it. */
  load(url: string): Promise<void>
  setBounds(bounds: Rectangle): void
  setVisible(visible: boolean): void
  hasFocus(): boolean
  /** A PNG data address, its longer side at most `maxSide` pixels; empty when there is nothing to see. */
  capture(maxSide: number): Promise<string>
  close(): void
}

export interface ChildViews {
  create(owner: AppWindow): ChildView
  /** Takes the keyboard from the views back to the page under them. */
  focusPage(owner: AppWindow): void
  /** Size and zoom of the page over which the views lie. */
  area(owner: AppWindow): Size & { zoom: number }
}

/** An installed copy on macOS, which may have been started from a disk image. */
export interface MacInstall {
  /** An Intel build that Apple silicon has to translate. */
  readonly isTranslated: boolean
  readonly resourcesFolder: string
  /** Fails when the system can't tell. */
  isInApplicationsFolder(): boolean
  /** True when the application has moved and starts anew from there. `mayReplace` decides about a copy in the way. */
  moveToApplicationsFolder(mayReplace: (isRunning: boolean) => boolean): boolean
  /** Blocks the process until the user has chosen a button, and answers its index. */
  showMessageAndWait(box: MessageBox): number
}

/** A version as the update feed describes it. Only the client knows the other members. */
export interface UpdateDescription {
  version: string
  releaseNotes?: unknown
}

export interface UpdateDownload {
  readonly finished: Promise<unknown>
  cancel(): void
}

export interface UpdateOffer {
  readonly isNewer: boolean
  readonly update: UpdateDescription
  /** Missing while downloads don't start by themselves. */
  readonly download?: UpdateDownload
}

export interface UpdateListeners {
  onChecking(): void
  onAvailable(update: UpdateDescription): void
  onNotAvailable(update: UpdateDescription): void
  onProgress(percent: number): void
  onDownloaded(update: UpdateDescription): void
  onError(error: unknown): void
}

/** Reads an update feed, keeps what it downloads in a cache, checks its digest and hands it to the installer. */
export interface UpdateClient {
  /** Call it once, before all else. Installing and quitting is left to the caller. */
  listen(listeners: UpdateListeners): void
  /** Sets the feed's address for all later checks. Fails when the client can't be set up. */
  useFeed(url: string): void
  /** Takes `update` for the latest version instead of asking the feed, so that its download comes out of the cache. */
  useSavedUpdate(url: string, update: UpdateDescription): void
  /** Whether this kind of installation can be updated at all. */
  isActive(): boolean
  isNewer(version: string): boolean
  setAutoDownload(isOn: boolean): void
  /** Answers nothing when the client is inactive. */
  check(): Promise<UpdateOffer | undefined>
  /** Fetches what the last check offered. */
  download(): UpdateDownload
  /** Ends the application and installs; a restart brings the new version up, else nothing is shown. */
  quitAndInstall(options: { restart: boolean }): void
}

/** Everything that the shell needs from the desktop it runs on. Members are optional where some desktops lack them. */
export interface Platform {
  readonly os: 'mac' | 'win' | 'linux'
  readonly version: string
  /** An installed application, not a developer's checkout. */
  readonly packaged: boolean
  readonly locale: string
  readonly userDataFolder: string
  readonly logFolder: string
  /** The page's origin. Compare with this, never with a literal address. */
  readonly pageOrigin: string

  /** False when another instance runs, which then gets this launch's arguments. */
  acquireInstanceLock(): Promise<boolean>
  onSecondLaunch(listener: (argv: string[]) => void): void
  onOpenUrl(listener: (url: string) => void): void
  /** Makes the shell the system's handler of "scheme:" addresses. */
  registerDeepLinks?(scheme: string): void
  isReady(): boolean
  whenReady(): Promise<void>
  onActivate(listener: () => void): void
  onAllWindowsClosed(listener: () => void): void
  onBeforeQuit(listener: (event: Preventable) => void): void
  quit(): void
  /** Ends the process at once, without asking the user. */
  exit(code: number): void

  /** Answers the page's requests to its own origin. Those that `isBlocked` picks fail as if there were no network. */
  serve(handler: (request: Request) => Promise<Response>, isBlocked: (request: PageRequest) => boolean): void
  /** An HTTP request with the shell's own cookies. A redirect is a failure. */
  fetch(url: string, init: RequestInit): Promise<Response>
  /** Forgets the cookies that would be sent to this address. */
  clearCookies(url: string): Promise<void>
  appendUserAgent(text: string): void

  createWindow(options: WindowOptions): Promise<AppWindow>
  workArea(): Size
  /** Called for all contents from now on, before their first page. */
  onContentsCreated(listener: (contents: PageContents) => void): void
  handleRequest(channel: string, handler: (sender: PageSender, ...args: unknown[]) => unknown): void
  setPermissionRule(isAllowed: (request: PermissionRequest) => boolean): void

  openExternal(url: string): Promise<void>
  showItemInFolder(path: string): void
  /** Answers the index of the chosen button. */
  showMessage(box: MessageBox): Promise<number>
  /** Answers a function that takes the notification away again; nothing when none can be shown. */
  notify?(text: { title: string; body: string }, onClick: () => void): (() => void) | undefined
  setBadgeCount?(count: number): void
  createTray?(tooltip: string, onClick: () => void): Tray
  setApplicationMenu?(items: MenuItem[]): void
  /** The window whose menu item was chosen: the main window, or one of the desktop's own tools. */
  focusedWindow?(): Pick<AppWindow, 'isDestroyed' | 'close'> | undefined
  readonly childViews?: ChildViews
  readonly secureStorage?: SecureStorage
  readonly macInstall?: MacInstall
  readonly updateClient?: UpdateClient
}
