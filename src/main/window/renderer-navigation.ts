import { type ChatWindow, focusWindow } from './chat-window'
import type { AppWindow } from '../platform'

/** Asks the page to show a route, once it is there to listen. */
export function dispatchRendererNavigate(window: AppWindow, target: string) {
  const send = () => {
    if (!window.isDestroyed()) window.send('renderer:navigate', target)
  }
  if (!window.isLoading()) return send()
  const stop = window.onLoaded(() => {
    stop()
    send()
  })
}

/** Brings the main window forward, made anew when there is none, and shows the route in it. */
export async function openRoute(chat: ChatWindow, route: string) {
  const window = await chat.ensureChatWindow()
  focusWindow(window)
  dispatchRendererNavigate(window, route)
}
