import type { AppWindow } from './platform'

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
