/*
 * Shows further web pages inside an application window, each in a sandboxed view of its own.
 * `create` binds a view to its owner's window once, and the functions it returns keep using that
 * pair. The other two look the window up at each call, and throw when it is gone.
 */
import { BrowserWindow, WebContentsView } from 'electron'
import type { AppWindow, ChildViews } from '..'
import { describeContents, windowOf } from './window'

function browserWindowOf(owner: AppWindow): BrowserWindow {
  const window = BrowserWindow.getAllWindows().find(({ webContents }) => windowOf(webContents) === owner)
  if (!window) throw new Error('the window is gone')
  return window
}

export const childViews: ChildViews = {
  create(owner) {
    const window = browserWindowOf(owner)
    const view = new WebContentsView({
      webPreferences: { sandbox: true, contextIsolation: true, nodeIntegration: false },
    })
    const { webContents } = view
    webContents.on('will-attach-webview', (event) => event.preventDefault())
    // Stays hidden until the caller asks for it with `setVisible`.
    view.setVisible(false)
    window.contentView.addChildView(view)
    return {
      contents: describeContents(webContents, false),
      load(url) {
        // `loadURL` also waits for every picture, and fails when the page moves on by itself meanwhile.
        const arrival = new Promise<void>((resolve) => webContents.once('did-navigate', () => resolve()))
        return Promise.race([arrival, webContents.loadURL(url)])
      },
      setBounds: (bounds) => view.setBounds(bounds),
      setVisible: (visible) => view.setVisible(visible),
      hasFocus: () => webContents.isFocused(),
      async capture(maxSide) {
        const image = await webContents.capturePage()
        if (image.isEmpty()) return ''
        const { width, height } = image.getSize()
        // Only shrinks: 1600x900 with a `maxSide` of 800 gives 0.5, so a width of 800, and the
        // height follows in proportion. A smaller picture keeps its size, since the scale stops at
        // 1.
        const scale = Math.min(1, maxSide / Math.max(width, height))
        return (scale < 1 ? image.resize({ width: Math.round(width * scale) }) : image).toDataURL()
      },
      close() {
        // Window and page can each be gone before the other, and calling a destroyed one throws.
        if (!window.isDestroyed()) window.contentView.removeChildView(view)
        if (!webContents.isDestroyed()) webContents.close()
      },
    }
  },
  focusPage: (owner) => browserWindowOf(owner).webContents.focus(),
  area(owner) {
    const window = browserWindowOf(owner)
    const [width = 0, height = 0] = window.getContentSize()
    return { width, height, zoom: window.webContents.getZoomFactor() }
  },
}
