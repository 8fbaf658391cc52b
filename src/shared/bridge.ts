import type { AppKeyboardCommand } from './keyboard-commands'
import type { DesktopUpdateState } from './updates'

/** A session that needs the user, as shown in the system's notifications. */
export interface AttentionNotificationPayload {
  botId: string
  sessionId: string
  /** ISO date-time; of two requests for one session, only the later one counts. */
  attentionAt: string
  title: string
  body: string
  notice?: boolean
  scheduleId?: string
}

export interface TrayBot {
  id: string
  displayName: string
}

export interface DesktopServerStatus {
  /** The server's API base, ending in "/api". */
  baseUrl: string
  /** Where the page opens its WebSockets. */
  publicOrigin: string
  /** The build or the environment fixes the server, so that the page offers no way to change it. */
  managed: boolean
}

export type ServerProbeError =
  | 'required'
  | 'unsupported-protocol'
  | 'invalid-url'
  | 'timeout'
  | 'unreachable'
  | 'http-error'
  | 'invalid-response'

export interface ServerProbeResult {
  ok: boolean
  baseUrl: string
  error?: ServerProbeError
  /** The answer's HTTP status, with "http-error" only. */
  status?: number
}

export interface ServerConnectResult extends ServerProbeResult {
  /** Another server than before; given on success only. */
  changed?: boolean
}

export interface DesktopRuntimeState {
  /** A connection of this computer is saved, whether or not it can run. */
  enabled: boolean
  /** "disabled", "stopped", "connecting", "error", or what the runtime itself reports. */
  status: string
  runtimeId?: string
  runtimeName?: string
  deviceName: string
  error?: string
}

export interface DesktopRuntimeConfig {
  runtimeId: string
  name: string
  key: string
  teamId?: string
}

export interface DesktopUpdateInfo {
  version: string
  platform: string
  /** The build names an update feed. */
  enabled: boolean
}

/** The place of a preview on the page, in page pixels before zoom. */
export interface BrowserPreviewBounds {
  x: number
  y: number
  width: number
  height: number
}

export interface BrowserPreviewSuspension {
  revision: number
  /** The previews of which a still image can be asked for with this revision. */
  ids: string[]
}

/**
 * The requests that the page can send to the shell. The shell checks every argument: the types only help honest
 * callers.
 */
export interface RequestChannels {
  'window:close-self': () => void
  'window:set-unsaved-files': (exist: boolean) => void
  'desktop:browser-preview:suspend': (paused: boolean) => BrowserPreviewSuspension
  'desktop:browser-preview:snapshot': (revision: number, id: string) => string
  'desktop:browser-preview:open': (id: string, url: string) => void
  'desktop:browser-preview:layout': (id: string, bounds: BrowserPreviewBounds | null) => void
  'desktop:browser-preview:close': (id: string) => void
  'desktop:load-remote-icon': (url: string) => string
  'desktop:is-fullscreen': () => boolean
  'desktop:server-status': () => DesktopServerStatus
  'desktop:probe-server': () => ServerProbeResult
  'desktop:connect-server': (baseUrl: string) => ServerConnectResult
  'desktop:runtime-state': () => DesktopRuntimeState
  'desktop:configure-runtime': (config: DesktopRuntimeConfig | null) => DesktopRuntimeState
  'desktop:set-runtime-paused': (paused: boolean) => DesktopRuntimeState
  'window:ignore-menu-shortcuts': (ignore: boolean) => void
  'desktop:set-menu-accelerators': (overrides: MenuAccelerators) => void
  'desktop:open-external-url': (url: string) => void
  'desktop:notify': (payload: AttentionNotificationPayload) => void
  'desktop:set-badge-count': (count: number) => void
  'desktop:set-tray-bots': (bots: TrayBot[]) => void
  'desktop:updates:get-info': () => DesktopUpdateInfo
  'desktop:updates:get-state': () => DesktopUpdateState
  'desktop:updates:check': () => DesktopUpdateState
  'desktop:updates:set-auto-update': (enabled: boolean) => DesktopUpdateState
  'desktop:updates:install': () => DesktopUpdateState
}

/** The events that the shell sends to the page. */
export interface EventChannels {
  'desktop:runtime-state-changed': DesktopRuntimeState
  'desktop:updates:state-changed': DesktopUpdateState
  'desktop:fullscreen-changed': boolean
  'renderer:navigate': string
  'desktop:keyboard-command': AppKeyboardCommand
}

export type RequestChannel = keyof RequestChannels
export type EventChannel = keyof EventChannels

/** Keyboard command id to the accelerator text of the native menu ("CmdOrCtrl+W"). */
export type MenuAccelerators = Partial<Record<AppKeyboardCommand, string>>

/** A request as the page calls it: the same arguments, the answer as a promise. */
type Request<Name extends RequestChannel> = (
  ...args: Parameters<RequestChannels[Name]>
) => Promise<ReturnType<RequestChannels[Name]>>

type Unsubscribe = () => void

export interface DesktopUpdatesBridge {
  getInfo: Request<'desktop:updates:get-info'>
  getState: Request<'desktop:updates:get-state'>
  check: Request<'desktop:updates:check'>
  setAutoUpdate: Request<'desktop:updates:set-auto-update'>
  install: Request<'desktop:updates:install'>
  onStateChanged: (callback: (state: DesktopUpdateState) => void) => Unsubscribe
}

export interface DesktopBrowserPreviewBridge {
  open: Request<'desktop:browser-preview:open'>
  layout: Request<'desktop:browser-preview:layout'>
  close: Request<'desktop:browser-preview:close'>
  suspend: Request<'desktop:browser-preview:suspend'>
  snapshot: Request<'desktop:browser-preview:snapshot'>
}

export interface DesktopBridge {
  notify: Request<'desktop:notify'>
  setBadgeCount: Request<'desktop:set-badge-count'>
  loadRemoteIcon: Request<'desktop:load-remote-icon'>
  getServerStatus: Request<'desktop:server-status'>
  probeServer: Request<'desktop:probe-server'>
  connectServer: Request<'desktop:connect-server'>
  runtimeState: Request<'desktop:runtime-state'>
  configureRuntime: Request<'desktop:configure-runtime'>
  setRuntimePaused: Request<'desktop:set-runtime-paused'>
  onRuntimeStateChanged: (callback: (state: DesktopRuntimeState) => void) => Unsubscribe
  updates: DesktopUpdatesBridge
  setMenuAccelerators: Request<'desktop:set-menu-accelerators'>
  /** Missing where the shell can't lay native views over the page: show the session in a frame instead. */
  browserPreview?: DesktopBrowserPreviewBridge
  openExternalUrl: Request<'desktop:open-external-url'>
  setTrayBots: Request<'desktop:set-tray-bots'>
  isFullScreen: Request<'desktop:is-fullscreen'>
  onFullScreenChanged: (callback: (fullScreen: boolean) => void) => Unsubscribe
}

export interface WindowBridge {
  setIgnoreMenuShortcuts: Request<'window:ignore-menu-shortcuts'>
  closeSelf: Request<'window:close-self'>
  /** While there are unsaved files, the shell asks before it quits or installs an update. */
  setUnsavedFiles: Request<'window:set-unsaved-files'>
  /** This subscription can't be ended: the page subscribes once, at its start. */
  onNavigate: (callback: (target: string) => void) => void
  onKeyboardCommand: (callback: (command: AppKeyboardCommand) => void) => Unsubscribe
}

export interface ShellApi {
  desktop: DesktopBridge
  window: WindowBridge
}

declare global {
  interface Window {
    /** Present in the main frame of the desktop window only; an ordinary browser has none. */
    readonly api?: ShellApi
  }
}
