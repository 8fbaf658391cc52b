import type { DesktopRuntimeState } from '../shared/bridge'
import type { ChatWindow } from './window/chat-window'
import type { createExternalLinks } from './window/external-links'
import type { PageChannels } from './page-channels'
import type { AppWindow, Navigation, Platform } from './platform'
import type { QuitSequence } from './quit'
import type { ServerConnection } from './server/server-connection'
import type { AppTray } from './window/tray'
import type { UnsavedFiles } from './window/unsaved-files'

/** What the parts of the shell share. Each register function takes it, and may provide one of the optional members. */
export interface Shell {
  readonly platform: Platform
  readonly server: ServerConnection
  readonly chat: ChatWindow
  readonly channels: PageChannels
  readonly links: ReturnType<typeof createExternalLinks>
  readonly tray: AppTray
  readonly quit: QuitSequence
  readonly unsavedFiles: UnsavedFiles
  /** Builds the native menu anew, after its accelerators have changed. */
  rebuildAppMenu(): void

  /** This computer as a remote runtime. */
  runtime?: {
    runtimeState(): DesktopRuntimeState
    restore(): Promise<unknown>
    stop(): Promise<unknown>
  }
  updates?: {
    /** True when an install is under way, so that no window opens. It is not begun once `windowWanted` has resolved. */
    recoverDesktopUpdate(windowWanted: Promise<void>): Promise<boolean>
    installDesktopUpdate(): Promise<unknown>
    /** True when the installer ends the process. */
    installDesktopUpdateOnQuit(): Promise<boolean>
  }
  /** Sign-in through a provider, in the system browser. */
  signIn?: {
    handOffOAuthNavigation(navigation: Navigation, url: string): boolean
    handleDeepLink(link: string, context: DeepLinkContext): Promise<void>
  }
  menuShortcuts?: {
    /** The accelerator of the menu's "Close", as the user has bound it. */
    closeAccelerator(): string | undefined
    /** The menu's "Close" was chosen. */
    closeCurrentWorkspaceTab(): void
    /** Decides about the keys of a new main window. */
    attach(window: AppWindow): void
  }
}

export interface DeepLinkContext {
  /** The server's root address when the link came. */
  baseUrl: string
  /** Loads the page anew. */
  loadApp(): void
  /** Shows the sign-in page with this query. */
  loadLogin(query: string): void
}
