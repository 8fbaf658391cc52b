import { setTimeout as setTimeoutAsync } from 'node:timers/promises'
import type { CDPSession, Page } from 'playwright-core'
import type { Size, WindowPlacement } from '..'
import { createSignal } from '../signal'

const PLACEMENT_DELAY_MS = 150
const RESTORE_POLL_MS = 250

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

/**
 * On Linux the browser leaves the page of a restored window without the keyboard until it is clicked. No event tells
 * of the restoring, so the window's state is polled until the window has closed.
 */
export async function refocusWhenRestored(session: CDPSession, page: Page) {
  let wasMinimized = false
  while (!page.isClosed()) {
    const { bounds } = await session.send('Browser.getWindowForTarget')
    const isMinimized = bounds.windowState === 'minimized'
    if (wasMinimized && !isMinimized) await page.bringToFront()
    wasMinimized = isMinimized
    await setTimeoutAsync(RESTORE_POLL_MS, undefined, { ref: false })
  }
}

/**
 * Follows the window's size and state. The browser only reports a resized page, so the window has to be asked each
 * time.
 */
export async function followPlacement(session: CDPSession, least: Size) {
  const changed = createSignal<[WindowPlacement]>()
  const fullScreenChanged = createSignal<[boolean]>()
  let state = 'normal'
  let size: Size | undefined
  let timer: NodeJS.Timeout | undefined

  let refusedSize = ''

  /**
   * Enlarges a window that is too small, since the browser has no minimum size. A desktop that tiles its windows
   * refuses, and is asked only once.
   */
  async function growToLeast(windowId: number, { width, height }: Size) {
    const tooSmall = width < least.width || height < least.height ? `${width}x${height}` : ''
    const isNew = tooSmall !== refusedSize
    refusedSize = tooSmall
    if (!tooSmall || !isNew) return
    const bounds = { width: Math.max(width, least.width), height: Math.max(height, least.height) }
    await session.send('Browser.setWindowBounds', { windowId, bounds }).catch(() => {}) // The window has closed.
  }

  async function read() {
    const answer = await session.send('Browser.getWindowForTarget').catch(() => undefined)
    if (!answer) return
    const { width = 0, height = 0, windowState = 'normal' } = answer.bounds
    const wasFullScreen = state === 'fullscreen'
    state = windowState
    const isFullScreen = state === 'fullscreen'
    if (wasFullScreen !== isFullScreen) fullScreenChanged.emit(isFullScreen)
    // `size` is that of the normal window, to which a maximised one returns.
    if (state === 'normal') size = { width, height }
    if (size && state !== 'minimized') changed.emit({ ...size, maximized: state === 'maximized' })
    if (state === 'normal') await growToLeast(answer.windowId, { width, height })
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
