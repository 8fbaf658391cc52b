/** Turns key presses into commands. */
import type { AppKeyboardCommand } from '@shared/keyboard-commands'
import { type KeyboardBinding, resolveKeyboardBinding } from '@shared/keyboard-bindings'
import {
  canBeShortcut,
  canonicalKey,
  type KeyboardPlatform,
  shortcutKeyFromEvent,
} from '@shared/keyboard-combo'
import { detectPlatform } from './keyboard-platform'

type Dispatcher = { dispatch(command: AppKeyboardCommand): boolean }

/** Asks for the bindings at each press, so a new chord holds from the next key on. */
export function connectBrowserKeyboardShortcutsLive(
  registry: Dispatcher,
  getBindings: (event: KeyboardEvent) => readonly KeyboardBinding[],
  target: Window | undefined = globalThis.window,
): () => void {
  if (!target) return () => {}
  const platform = detectPlatform()
  const onKeyDown = (event: KeyboardEvent) => {
    handleBrowserKeyboardShortcut(event, registry, getBindings(event), platform)
  }
  // A menu button opens on Enter whatever modifier is held, so the chord has to be checked before.
  const onMenuButton = (event: KeyboardEvent) => {
    if (event.target instanceof Element && event.target.matches('button[aria-haspopup]')) onKeyDown(event)
  }
  target.addEventListener('keydown', onMenuButton, { capture: true })
  // In the bubbling phase: an editor or a field that takes the key for itself comes first.
  target.addEventListener('keydown', onKeyDown)
  return () => {
    target.removeEventListener('keydown', onMenuButton, { capture: true })
    target.removeEventListener('keydown', onKeyDown)
  }
}

/** Returns whether the key was used up. */
export function handleBrowserKeyboardShortcut(
  event: KeyboardEvent,
  registry: Dispatcher,
  bindings: readonly KeyboardBinding[],
  platform = detectPlatform(),
): boolean {
  for (const binding of matchingBindings(event, bindings, platform)) {
    const isHeldTooLong = event.repeat && !binding.repeat
    // A command without a handler leaves the key to the next binding with the same chord.
    if (!isHeldTooLong && !registry.dispatch(binding.command)) continue
    event.preventDefault()
    return true
  }
  return false
}

export const findKeyboardShortcut = (
  event: KeyboardEvent,
  bindings: readonly KeyboardBinding[],
  platform = detectPlatform(),
): KeyboardBinding | undefined => matchingBindings(event, bindings, platform)[0]

function matchingBindings(
  event: KeyboardEvent,
  bindings: readonly KeyboardBinding[],
  platform: KeyboardPlatform,
): KeyboardBinding[] {
  const isMac = platform === 'mac'
  if (event.defaultPrevented || !canBeShortcut(event, isMac)) return []
  const [modHeld, otherHeld] = isMac ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey]
  if (otherHeld) return []
  const keys = [event.key, shortcutKeyFromEvent(event, isMac)].map(canonicalKey)
  return bindings.filter((binding) => {
    const { key, mod = false, alt = false, shift = false } = resolveKeyboardBinding(binding, platform)
    return (
      keys.includes(canonicalKey(key)) && mod === modHeld && alt === event.altKey && shift === event.shiftKey
    )
  })
}
