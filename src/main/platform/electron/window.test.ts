/*
 * Tests how `openElectronWindow` tracks loading and leaving a page, by emitting Electron's events
 * by hand. The tests share one fake `contents`, so listeners of earlier windows stay on it and
 * calls to `send` add up until cleared.
 */
import { EventEmitter } from 'node:events'
import { expect, it, vi } from 'vitest'
import { dispatchRendererNavigate } from '../../window/renderer-navigation'
import { CHAT_DEFAULTS } from '../../window/window-state'
import { openElectronWindow } from './window'

// In Electron, too, `isLoading()` of the contents stays true for longer than the main frame loads.
const contents = Object.assign(new EventEmitter(), { isLoading: () => true, send: vi.fn() })

vi.mock('electron', () => ({
  BrowserWindow: class {
    /**
     * Read when a window is constructed, by which time `contents` exists, although `vi.mock` is
     * hoisted above it.
     */
    webContents = contents
    /**
     * Resolves without emitting anything, so the window counts as loading until a test emits an
     * event.
     */
    loadURL = async () => {}
    isDestroyed = () => false
    setMenuBarVisibility() {}
  },
}))

it('hands the page a route as soon as its main frame has loaded', async () => {
  const window = openElectronWindow({ ...CHAT_DEFAULTS, title: 'Tavro' }, { preload: '', icon: '' })
  await window.load('tavro-app://app/')
  dispatchRendererNavigate(window, '/early')
  window.onLoaded(() => dispatchRendererNavigate(window, '/at-the-end-of-loading'))
  expect(contents.send).not.toHaveBeenCalled()
  // The window's own listener was registered first, so `isLoading()` is already false when the
  // later listeners run.
  contents.emit('did-finish-load')
  expect(contents.send.mock.calls.map(([, route]) => route)).toEqual(['/early', '/at-the-end-of-loading'])
})

it('leaves its document only once another has come, since a navigation may still be refused', () => {
  const window = openElectronWindow({ ...CHAT_DEFAULTS, title: 'Tavro' }, { preload: '', icon: '' })
  const left = vi.fn()
  window.onLeaveDocument(left)
  contents.emit('did-start-navigation', { isMainFrame: true, isSameDocument: false })
  contents.emit('will-navigate', {})
  expect(left).not.toHaveBeenCalled()
  contents.emit('did-navigate')
  expect(left).toHaveBeenCalledOnce()
})

it('hands over a route after the user has kept the page, instead of waiting for one that never loads', async () => {
  const window = openElectronWindow({ ...CHAT_DEFAULTS, title: 'Tavro' }, { preload: '', icon: '' })
  window.onUnloadRefused!(() => false)
  contents.send.mockClear()
  await window.load('tavro-app://app/')
  // `mayLeave` answers false, so the empty event needs no `preventDefault`, and the window stops
  // counting as loading.
  contents.emit('will-prevent-unload', {})
  dispatchRendererNavigate(window, '/settings')
  expect(contents.send).toHaveBeenCalledWith('renderer:navigate', '/settings')
})
