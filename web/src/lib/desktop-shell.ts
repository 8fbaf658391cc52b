/** How screens reach the desktop shell. In the web edition nothing provides these keys. */
import { inject, type InjectionKey } from 'vue'
import type {
  DesktopBridge,
  DesktopBrowserPreviewBridge,
  DesktopUpdatesBridge,
  WindowBridge,
} from '@shared/bridge'

export type DesktopRuntimeBridge = Pick<
  DesktopBridge,
  'runtimeState' | 'configureRuntime' | 'setRuntimePaused' | 'onRuntimeStateChanged'
>
export type DesktopWindowBridge = Pick<DesktopBridge, 'isFullScreen' | 'onFullScreenChanged'> &
  Pick<WindowBridge, 'setIgnoreMenuShortcuts'>

export const DesktopShellKey: InjectionKey<boolean> = Symbol('tavroai:desktop-shell')
export const DesktopServerManagedKey: InjectionKey<boolean> = Symbol('tavroai:desktop-server-managed')
export const DesktopRuntimeKey: InjectionKey<DesktopRuntimeBridge> = Symbol('tavroai:desktop-runtime')
export const DesktopWindowKey: InjectionKey<DesktopWindowBridge> = Symbol('tavroai:desktop-window')
export const DesktopUpdatesKey: InjectionKey<DesktopUpdatesBridge> = Symbol('tavroai:desktop-updates')
export const DesktopBrowserPreviewKey: InjectionKey<DesktopBrowserPreviewBridge> = Symbol(
  'tavroai:desktop-browser-preview',
)

export const useDesktopShell = () => inject(DesktopShellKey, false)

/** Whether the user, and not the build, chooses the server. A browser always works with the one it was opened from. */
export const useCanChangeServer = () => useDesktopShell() && !inject(DesktopServerManagedKey, false)
