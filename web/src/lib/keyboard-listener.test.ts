import { describe, expect, it, vi } from 'vitest'
import type { AppKeyboardCommand } from '@shared/keyboard-commands'
import { keyboardBindings } from '@shared/keyboard-bindings'
import { chord, type KeyboardPlatform } from '@shared/keyboard-combo'
import { createKeyboardCommandRegistry } from './keyboard-commands'
import {
  connectBrowserKeyboardShortcutsLive,
  findKeyboardShortcut,
  handleBrowserKeyboardShortcut,
} from './keyboard-listener'
import { press } from '@shared/keyboard.fixtures'

describe('a key press', () => {
  const cases: [keys: string, code: string, platform: KeyboardPlatform, command?: AppKeyboardCommand][] = [
    ['Mod+b', 'KeyB', 'win', 'toggle-sidebar'],
    ['Mod+B', 'KeyB', 'linux', 'toggle-sidebar'], // Caps Lock
    ['Mod+Shift+B', 'KeyB', 'win'],
    ['Meta+b', 'KeyB', 'win'],
    ['Meta+Control+b', 'KeyB', 'win'],
    ['Control+b', 'KeyB', 'mac'],
    ['Control+Mod+b', 'KeyB', 'mac'],
    ['Alt+Shift+!', 'Digit1', 'win', 'show-sessions'],
    ['Mod+Alt+¡', 'Digit1', 'mac', 'show-sessions'],
    ['Mod+Alt+Dead', 'KeyN', 'mac', 'new-chat-session'],
    ['Alt+Shift+N', 'KeyN', 'mac'],
    ['Composing+Mod+b', 'KeyB', 'win'],
    ['Composing+Escape', 'Escape', 'mac'],
  ]
  it.each(cases)('%s (%s, %s) means %s', (keys, code, platform, command) => {
    const found = findKeyboardShortcut(press(keys, { code, platform }), keyboardBindings, platform)
    expect(found?.command).toBe(command)
  })

  it('that an editor has taken is left alone', () => {
    const event = press('Mod+s')
    event.preventDefault()
    expect(findKeyboardShortcut(event, keyboardBindings, 'win')).toBeUndefined()
  })
})

describe('of a command', () => {
  const registry = createKeyboardCommandRegistry()
  const nextTab = vi.fn(() => true)
  const closeTab = vi.fn(() => true)
  registry.register('next-workspace-tab', nextTab)
  registry.register('close-current-workspace-tab', closeTab)

  const hold = (keys: string) => {
    const events = [press(keys), press(keys, { repeat: true }), press(keys, { repeat: true })]
    for (const event of events) handleBrowserKeyboardShortcut(event, registry, keyboardBindings, 'win')
    return events.every((event) => event.defaultPrevented)
  }

  it('a held key moves through the tabs, but closes only one', () => {
    expect(hold('Alt+Shift+PageDown')).toBe(true)
    expect(nextTab).toHaveBeenCalledTimes(3)
    expect(hold('Mod+w')).toBe(true)
    expect(closeTab).toHaveBeenCalledOnce()
  })

  it('that nobody claims, the key goes to the next with the same chord, then to the browser', () => {
    const shared = keyboardBindings.map((each) => ({ ...each, ...chord('Mod+j') }))
    const event = press('Mod+j')
    expect(handleBrowserKeyboardShortcut(event, registry, shared, 'win')).toBe(true)
    const save = press('Mod+s')
    expect(handleBrowserKeyboardShortcut(save, registry, keyboardBindings, 'win')).toBe(false)
    expect(save.defaultPrevented).toBe(false)
  })

  it.each(['button', 'textarea'])('on a %s that takes the key for itself', (tag) => {
    document.body.innerHTML = `<${tag} aria-haspopup="menu"></${tag}>`
    const element = document.body.firstElementChild!
    const ownAction = vi.fn()
    element.addEventListener('keydown', (event) => {
      if (!event.defaultPrevented) ownAction()
      event.preventDefault()
    })
    nextTab.mockClear()
    const disconnect = connectBrowserKeyboardShortcutsLive(registry, () => keyboardBindings)
    element.dispatchEvent(press('Alt+Shift+PageDown'))
    disconnect()
    const isCommand = tag === 'button'
    expect([nextTab.mock.calls.length, ownAction.mock.calls.length]).toEqual(isCommand ? [1, 0] : [0, 1])
  })
})
