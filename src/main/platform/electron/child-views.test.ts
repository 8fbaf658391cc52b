/*
 * Puts event emitters in Electron's place, so that the test itself decides when a page arrives or
 * fails, and checks which of the two settles `load`.
 */
import { EventEmitter } from 'node:events'
import { expect, it, vi } from 'vitest'
import { CHAT_DEFAULTS } from '../../window/window-state'
import { childViews } from './child-views'
import { openElectronWindow } from './window'

const methods = { setWindowOpenHandler() {} }
const windowContents = Object.assign(new EventEmitter(), methods)
const page = Object.assign(new EventEmitter(), methods, {
  /** Like the real one, it waits for everything on the page. */
  loadURL: () => new Promise((_resolve, reject) => page.once('did-fail-load', reject)),
})

vi.mock('electron', () => ({
  BrowserWindow: class BrowserWindow {
    /**
     * Each call makes a new window, but all share `windowContents`, by which `childViews` finds
     * the owner's window.
     */
    static getAllWindows = () => [new BrowserWindow()]
    webContents = windowContents
    contentView = { addChildView() {} }
    setMenuBarVisibility() {}
  },
  WebContentsView: class {
    webContents = page
    setVisible() {}
  },
}))

it('has loaded a page that still waits for a picture or moves on by itself, but not one that never came', async () => {
  const owner = openElectronWindow({ ...CHAT_DEFAULTS, title: 'Tavro' }, { preload: '', icon: '' })
  const view = childViews.create(owner)
  const arrival = view.load('https://site.test/')
  // The arrival settles the race in `load` first, so the rejection of `loadURL` that follows no
  // longer counts.
  page.emit('did-navigate')
  page.emit('did-fail-load', 'ERR_ABORTED')
  await arrival

  // Without `did-navigate`, only the rejection of `loadURL` can settle the race.
  const failure = view.load('https://site.test/')
  page.emit('did-fail-load', 'ERR_CONNECTION_REFUSED')
  await expect(failure).rejects.toBe('ERR_CONNECTION_REFUSED')
})
