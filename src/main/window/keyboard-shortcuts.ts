/** Decides whether the page or the native menu gets a key that both know. Only "Close" is such a key. */
import { acceleratorForCommand } from '../../shared/keyboard-bindings'
import { type KeyPress, shortcutKeyFromEvent, toMenuAccelerator } from '../../shared/keyboard-combo'
import type { AppKeyboardCommand } from '../../shared/keyboard-commands'
import type { AppWindow, Platform, WindowKey, WindowKeys } from '../platform'

const CLOSE: AppKeyboardCommand = 'close-current-workspace-tab'

/** The accelerators that the page has pushed, for as long as the shell runs. Each new page pushes its own. */
export function createMenuAccelerators(rebuildAppMenu: () => void) {
  let overrides = new Map<string, string>()

  return {
    effectiveMenuAccelerator: (command: AppKeyboardCommand) =>
      overrides.get(command) ?? acceleratorForCommand(command),

    setMenuAccelerators(pushed: unknown) {
      if (typeof pushed !== 'object' || pushed === null) return
      const next = new Map(
        Object.entries(pushed).filter((entry): entry is [string, string] => {
          const [, accelerator] = entry
          return typeof accelerator === 'string' && accelerator !== ''
        }),
      )
      const isSame =
        next.size === overrides.size && [...next].every(([key, text]) => overrides.get(key) === text)
      if (isSame) return
      overrides = next
      rebuildAppMenu()
    },
  }
}

export function matchesMenuAccelerator(press: KeyPress, accelerator: string, os: Platform['os']): boolean {
  const isMac = os === 'mac'
  const { ctrlKey, metaKey, altKey: alt, shiftKey: shift } = press
  const [mod, other] = isMac ? [metaKey, ctrlKey] : [ctrlKey, metaKey]
  if (other) return false
  const keys = [press.key, shortcutKeyFromEvent(press, isMac)]
  return keys.some((key) => toMenuAccelerator({ key, mod, alt, shift }) === accelerator)
}

/**
 * The page gets the key for "Close", since it closes its own tabs. While an embedded document has the keyboard, the
 * page can't hear the key, and the menu gets it.
 */
export function menuShortcutOwner(
  key: Omit<WindowKey, 'preventDefault'>,
  capture: boolean,
  closeAccelerator: string | undefined,
  os: Platform['os'],
  subframeFocused: boolean,
): 'page' | 'menu' | 'drop' {
  if (capture || key.isComposing) return 'page'
  if (!closeAccelerator || !matchesMenuAccelerator(key, closeAccelerator, os)) return 'menu'
  if (!subframeFocused) return 'page'
  // A key held a little too long must not close one tab after the other.
  return key.isAutoRepeat ? 'drop' : 'menu'
}

export function attachMenuShortcutOwnership(
  keys: WindowKeys & Pick<AppWindow, 'onLeaveDocument'>,
  closeAccelerator: () => string | undefined,
  os: Platform['os'],
) {
  /** While true, the page records a new chord and gets every key. */
  let capture = false

  keys.onKey((key) => {
    const owner = menuShortcutOwner(key, capture, closeAccelerator(), os, keys.isSubframeFocused())
    if (owner === 'drop') key.preventDefault()
    keys.setIgnoreMenuShortcuts(owner !== 'menu')
  })
  function setCapture(ignore: unknown) {
    if (typeof ignore !== 'boolean') return
    capture = ignore
    keys.setIgnoreMenuShortcuts(ignore)
  }
  // The page that asked for the keys is gone and can't give them back.
  keys.onLeaveDocument(() => setCapture(false))

  return { setCapture }
}

type CommandWindow = Pick<AppWindow, 'isDestroyed' | 'isLoading' | 'send' | 'close'>

/** A page that is still loading listens to nothing. */
export const canSendRendererCommand = (window: CommandWindow) => !window.isLoading()

/** Runs the command of a menu item. The main window's page runs it itself; any other window can only be closed. */
export function dispatchFocusedWindowCommand(
  chatWindow: CommandWindow | undefined,
  focusedWindow: Pick<CommandWindow, 'isDestroyed' | 'close'> | undefined,
  command: AppKeyboardCommand,
): boolean {
  if (!focusedWindow || focusedWindow.isDestroyed()) return false
  if (chatWindow && focusedWindow === chatWindow && canSendRendererCommand(chatWindow)) {
    chatWindow.send('desktop:keyboard-command', command)
    return true
  }
  if (command !== CLOSE) return false
  focusedWindow.close()
  return true
}
