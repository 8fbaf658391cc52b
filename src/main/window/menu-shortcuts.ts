/*
 * Ties the native menu's shortcuts to the main window's page. The page's messages change the
 * accelerators or the capture, and both meet in the ownership that `attach` creates for a window's
 * keys.
 */
import { appKeyboardCommands } from '../../shared/keyboard-commands'
import {
  attachMenuShortcutOwnership,
  createMenuAccelerators,
  dispatchFocusedWindowCommand,
} from './keyboard-shortcuts'
import type { Shell } from '../shell'

const CLOSE = appKeyboardCommands.closeCurrentWorkspaceTab

/** Which keys belong to the native menu, and which to the page. Provides `shell.menuShortcuts`. */
export function registerMenuShortcuts(shell: Shell) {
  const { channels, chat, platform } = shell
  const { effectiveMenuAccelerator, setMenuAccelerators } = createMenuAccelerators(shell.rebuildAppMenu)
  // A function, so that each key is compared with the accelerator in force at that moment, without
  // attaching again after a push.
  const closeAccelerator = () => effectiveMenuAccelerator(CLOSE)
  let ownership: ReturnType<typeof attachMenuShortcutOwnership> | undefined

  channels.handle('desktop:set-menu-accelerators', (_window, overrides) => setMenuAccelerators(overrides))
  channels.handle('window:ignore-menu-shortcuts', (_window, ignore) => ownership?.setCapture(ignore))

  shell.menuShortcuts = {
    closeAccelerator,
    closeCurrentWorkspaceTab: () =>
      void dispatchFocusedWindowCommand(chat.current(), platform.focusedWindow?.(), CLOSE),
    // A later call replaces the ownership, so capture requests go to the window attached last;
    // without `keys` they do nothing.
    attach({ keys, onLeaveDocument }) {
      ownership =
        keys && attachMenuShortcutOwnership({ ...keys, onLeaveDocument }, closeAccelerator, platform.os)
    },
  }
}
