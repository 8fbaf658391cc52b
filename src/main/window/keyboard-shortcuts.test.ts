/*
 * Covers the route of a key from the accelerator match, through the choice between page and menu,
 * to the command that a menu item runs. Keys and windows are plain fakes: a test presses a key by
 * calling the listener that the code registered, then reads who would get it. The pushed
 * accelerators are tested apart, by counting how often the menu is rebuilt.
 */
import { describe, expect, it, vi } from 'vitest'
import {
  attachMenuShortcutOwnership,
  createMenuAccelerators,
  dispatchFocusedWindowCommand,
  matchesMenuAccelerator,
} from './keyboard-shortcuts'
import type { WindowKey } from '../platform'

type Held = Partial<Omit<WindowKey, 'preventDefault'>>

/**
 * A bare W unless `held` says otherwise. Each call makes a new `preventDefault` mock, so a count
 * of its calls belongs to one key press.
 */
const press = (held: Held): WindowKey => ({
  key: 'w',
  code: 'KeyW',
  ctrlKey: false,
  metaKey: false,
  altKey: false,
  shiftKey: false,
  isAutoRepeat: false,
  isComposing: false,
  preventDefault: vi.fn(),
  ...held,
})

// The modifiers must fit exactly: Ctrl with the Windows key is no match, nor is Ctrl+Shift+W for
// 'CmdOrCtrl+W'. In the last row Option has turned the key into '∑' while `code` is still 'KeyW',
// so `key` alone would not be enough to find the W.
it.each([
  ['win', { ctrlKey: true }, 'CmdOrCtrl+W', true],
  ['win', { ctrlKey: true, metaKey: true }, 'CmdOrCtrl+W', false],
  ['mac', { ctrlKey: true }, 'CmdOrCtrl+W', false],
  ['mac', { metaKey: true }, 'CmdOrCtrl+W', true],
  ['win', { ctrlKey: true, shiftKey: true, key: 'W' }, 'CmdOrCtrl+Shift+W', true],
  ['win', { ctrlKey: true, shiftKey: true, key: 'W' }, 'CmdOrCtrl+W', false],
  ['mac', { metaKey: true, altKey: true, key: '∑' }, 'CmdOrCtrl+Alt+W', true],
] as const)('on %s, %j is %s: %s', (os, held, accelerator, matches) => {
  expect(matchesMenuAccelerator(press(held), accelerator, os)).toBe(matches)
})

describe('a key in the main window', () => {
  function openWindow() {
    // What the fake window knows, changed by both sides: the test sets `subframeFocused`, and the
    // code under test fills in the listeners and turns the menu off and on.
    const page = { subframeFocused: false, menuIsOff: false, hears: (_key: WindowKey) => {}, leave: () => {} }
    const { setCapture } = attachMenuShortcutOwnership(
      {
        onKey: (listener) => (page.hears = listener),
        setIgnoreMenuShortcuts: (ignore) => (page.menuIsOff = ignore),
        isSubframeFocused: () => page.subframeFocused,
        onLeaveDocument: (listener) => (page.leave = listener),
      },
      () => 'CmdOrCtrl+W',
      'linux',
    )
    function receiver(held: Held) {
      const key = press(held)
      page.hears(key)
      // Must come before the look at `menuIsOff`: a dropped key turns the menu's shortcuts off
      // too, and would otherwise pass for one that the page gets.
      if (vi.mocked(key.preventDefault).mock.calls.length > 0) return 'nobody'
      return page.menuIsOff ? 'page' : 'menu'
    }
    return { page, setCapture, receiver }
  }

  it('goes to the menu, but "Close" goes to the page as long as that can hear it', () => {
    const { page, receiver } = openWindow()
    const close = { ctrlKey: true }
    expect(receiver({ ctrlKey: true, key: 'r', code: 'KeyR' })).toBe('menu')
    expect(receiver(close)).toBe('page')
    page.subframeFocused = true
    expect(receiver(close)).toBe('menu')
    expect(receiver({ ...close, isAutoRepeat: true })).toBe('nobody')
    // The embedded document still has the focus here, yet the page gets the key, since composing
    // is checked before the accelerator and the focus.
    expect(receiver({ ...close, isComposing: true })).toBe('page')
  })

  it('goes to the page while that records a chord, until it says so or is gone', () => {
    const { page, setCapture, receiver } = openWindow()
    const reload = { ctrlKey: true, key: 'r', code: 'KeyR' }
    setCapture(true)
    // Not a boolean, so it is ignored and the recording goes on.
    setCapture('no')
    expect(receiver(reload)).toBe('page')
    page.leave()
    // Read before the next key, because leaving the document must give the menu its shortcuts back
    // at once and not at the next press.
    expect(page.menuIsOff).toBe(false)
    expect(receiver(reload)).toBe('menu')
  })
})

it('builds the menu anew only when the pushed accelerators differ', () => {
  const rebuild = vi.fn()
  const { effectiveMenuAccelerator, setMenuAccelerators } = createMenuAccelerators(rebuild)
  const close = () => effectiveMenuAccelerator('close-current-workspace-tab')
  // The first three are no objects. The last two come down to an empty map, which equals the one
  // at the start, so nothing is rebuilt.
  const pushes = [null, 42, 'text', {}, { 'close-current-workspace-tab': '' }]
  for (const pushed of pushes) setMenuAccelerators(pushed)
  expect(rebuild).not.toHaveBeenCalled()
  expect(close()).toBe('CmdOrCtrl+W')

  // The first push changes the map from no entry to one and rebuilds. The second gives the same
  // map, as `x` is dropped for not being text.
  for (const _time of [1, 2])
    setMenuAccelerators({ 'close-current-workspace-tab': 'CmdOrCtrl+Shift+W', x: 1 })
  expect(rebuild).toHaveBeenCalledOnce()
  expect(close()).toBe('CmdOrCtrl+Shift+W')
  // A push replaces the whole map, so an empty object takes the override away and the default
  // returns.
  setMenuAccelerators({})
  expect(rebuild).toHaveBeenCalledTimes(2)
  expect(close()).toBe('CmdOrCtrl+W')
})

it('sends "Close" to the page of the main window, and closes any other window, or one still loading', () => {
  const open = (isLoading = false) => ({
    isDestroyed: () => false,
    isLoading: () => isLoading,
    send: vi.fn(),
    close: vi.fn(),
  })
  const [chat, tools, loading] = [open(), open(), open(true)]
  const closeIn = (main: typeof chat, focused?: typeof chat) =>
    dispatchFocusedWindowCommand(main, focused, 'close-current-workspace-tab')
  // In order: no window has the focus, the main window has it, another window has it, and the main
  // window has it but is still loading.
  expect([closeIn(chat), closeIn(chat, chat), closeIn(chat, tools), closeIn(loading, loading)]).toEqual([
    false,
    true,
    true,
    true,
  ])
  expect(chat.send).toHaveBeenCalledExactlyOnceWith('desktop:keyboard-command', 'close-current-workspace-tab')
  expect([chat, tools, loading].map(({ close }) => close.mock.calls.length)).toEqual([0, 1, 1])
})
