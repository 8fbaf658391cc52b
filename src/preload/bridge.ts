/*
 * Builds the API object from small closures over a transport that the caller supplies. A request
 * member passes its arguments to one fixed channel and returns the transport's promise; an event
 * member subscribes a callback through listen. Building the object sends and subscribes nothing:
 * that happens when a member is called.
 */
import type { EventChannel, EventChannels, RequestChannel, ShellApi } from '../shared/bridge'
import { isAppKeyboardCommand } from '../shared/keyboard-commands'

/** How the page's side reaches the shell: the one thing in which the desktops differ. */
export interface ShellTransport {
  /**
   * The answer is unknown here, and createBridge casts it without a check at run time. A rejection
   * goes on to whoever called the member.
   */
  request(channel: RequestChannel, ...args: unknown[]): Promise<unknown>
  /** Answers a function that ends this one subscription. */
  listen(channel: EventChannel, listener: (payload: unknown) => void): () => void
}

/** The object that the page finds as `window.api`. It offers named actions, never a channel. */
export function createBridge(transport: ShellTransport, { childViews }: { childViews: boolean }): ShellApi {
  // The shell answers each channel as its type says: both sides are built together.
  const request =
    (channel: RequestChannel) =>
    (...args: unknown[]) =>
      transport.request(channel, ...args) as Promise<never>

  // The channel is bound first and the callback comes later, so the callback's payload type
  // follows from the channel name. The cast checks nothing at run time.
  const event =
    <Name extends EventChannel>(channel: Name) =>
    (callback: (payload: EventChannels[Name]) => void) =>
      transport.listen(channel, (payload) => callback(payload as EventChannels[Name]))

  // Spreading false adds no key, so without childViews the desktop object has no browserPreview
  // member at all, and a caller can test for its presence.
  return {
    desktop: {
      notify: request('desktop:notify'),
      setBadgeCount: request('desktop:set-badge-count'),
      loadRemoteIcon: request('desktop:load-remote-icon'),
      getServerStatus: request('desktop:server-status'),
      probeServer: request('desktop:probe-server'),
      connectServer: request('desktop:connect-server'),
      runtimeState: request('desktop:runtime-state'),
      configureRuntime: request('desktop:configure-runtime'),
      setRuntimePaused: request('desktop:set-runtime-paused'),
      onRuntimeStateChanged: event('desktop:runtime-state-changed'),
      updates: {
        getInfo: request('desktop:updates:get-info'),
        getState: request('desktop:updates:get-state'),
        check: request('desktop:updates:check'),
        setAutoUpdate: request('desktop:updates:set-auto-update'),
        install: request('desktop:updates:install'),
        onStateChanged: event('desktop:updates:state-changed'),
      },
      setMenuAccelerators: request('desktop:set-menu-accelerators'),
      ...(childViews && {
        browserPreview: {
          open: request('desktop:browser-preview:open'),
          layout: request('desktop:browser-preview:layout'),
          close: request('desktop:browser-preview:close'),
          suspend: request('desktop:browser-preview:suspend'),
          snapshot: request('desktop:browser-preview:snapshot'),
        },
      }),
      openExternalUrl: request('desktop:open-external-url'),
      setTrayBots: request('desktop:set-tray-bots'),
      isFullScreen: request('desktop:is-fullscreen'),
      onFullScreenChanged: event('desktop:fullscreen-changed'),
    },
    window: {
      setIgnoreMenuShortcuts: request('window:ignore-menu-shortcuts'),
      closeSelf: request('window:close-self'),
      setUnsavedFiles: request('window:set-unsaved-files'),
      // The void drops the function that ends the subscription, so a callback given here stays
      // subscribed.
      onNavigate: (callback) => void event('renderer:navigate')(callback),
      // This calls listen directly, since event would hand every payload on unchecked. The caller
      // does get the function that ends the subscription.
      onKeyboardCommand: (callback) =>
        transport.listen('desktop:keyboard-command', (command) => {
          // A payload that isn't a known command is dropped, and the callback hears nothing of it.
          if (isAppKeyboardCommand(command)) callback(command)
        }),
    },
  }
}
