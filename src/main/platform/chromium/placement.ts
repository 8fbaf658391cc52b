import type { CDPSession, Page } from 'playwright-core'
import type { Size, WindowPlacement } from '..'
import { createSignal } from '../signal'

const PLACEMENT_DELAY_MS = 150

export async function setWindowState(session: CDPSession, windowState: 'normal' | 'minimized' | 'maximized') {
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
}

/** Brings the window to the front, restored when it was minimised. */
export async function reveal(session: CDPSession, page: Page) {
  const { bounds } = await session.send('Browser.getWindowForTarget')
  if (bounds.windowState === 'minimized') await setWindowState(session, 'normal')
  await page.bringToFront()
}

/** The browser says only that the page has another size: ask it what became of the window. */
export async function followPlacement(session: CDPSession) {
  const changed = createSignal<[WindowPlacement]>()
  const fullScreenChanged = createSignal<[boolean]>()
  let state = 'normal'
  let size: Size | undefined
  let timer: NodeJS.Timeout | undefined

  async function read() {
    const answer = await session.send('Browser.getWindowForTarget').catch(() => undefined)
    if (!answer) return
    const { width = 0, height = 0, windowState = 'normal' } = answer.bounds
    const wasFullScreen = state === 'fullscreen'
    state = windowState
    const isFullScreen = state === 'fullscreen'
    if (wasFullScreen !== isFullScreen) fullScreenChanged.emit(isFullScreen)
    // Maximised, the size to come back to is that of the plain window.
    if (state === 'normal') size = { width, height }
    if (size && state !== 'minimized') changed.emit({ ...size, maximized: state === 'maximized' })
  }

  session.on('Page.frameResized', () => {
    clearTimeout(timer)
    timer = setTimeout(() => void read(), PLACEMENT_DELAY_MS)
  })
  await session.send('Page.enable')
  await read()
  return {
    changed,
    fullScreenChanged,
    isFullScreen: () => state === 'fullscreen',
  }
}
