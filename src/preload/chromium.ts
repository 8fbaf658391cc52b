import type { RequestChannel } from '../shared/bridge'
import { createBridge } from './bridge'

/** Functions that the shell puts into every frame. It knows which frame calls, and answers only the page's own. */
declare global {
  var __tavroRequest: (channel: RequestChannel, args: unknown[]) => Promise<Answer>
  var __tavroWindowOpen: (url: string) => Promise<void>
  var __tavroReceive: ((channel: string, payload: unknown) => void) | undefined
}

type Answer = { value: unknown } | { error: string }

// The functions are read here, before a script of the page can replace them.
const [request, openOutsideWindow] = [__tavroRequest, __tavroWindowOpen]

if (window.top === window) {
  offerShell()
  openLinksOutside()
} else {
  withdrawBindings()
}
keepShortcuts()

/**
 * An embedded frame gets no way to call the shell. Its windows are left to the browser, which knows the frame's
 * sandbox and whether the user clicked.
 */
function withdrawBindings() {
  for (const name of Object.getOwnPropertyNames(globalThis)) {
    if (/^__(?:tavro|playwright__binding)/.test(name)) Reflect.deleteProperty(globalThis, name)
  }
}

function offerShell() {
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const api = createBridge(
    {
      async request(channel, ...args) {
        const answer = await request(channel, args)
        if ('error' in answer) throw new Error(answer.error)
        return answer.value
      },
      listen(channel, listener) {
        const wrapped = (payload: unknown) => listener(payload)
        const others = listeners.get(channel) ?? new Set()
        listeners.set(channel, others.add(wrapped))
        return () => void others.delete(wrapped)
      },
    },
    { childViews: false },
  )
  Object.defineProperty(window, 'api', { value: api, enumerable: true })
  Object.defineProperty(window, '__tavroReceive', {
    value: (channel: string, payload: unknown) => {
      listeners.get(channel)?.forEach((listener) => listener(payload))
    },
  })
}

/** The browser would open its own windows, with tabs and an address bar, for links. */
function openLinksOutside() {
  window.open = (url) => {
    if (url) void openOutsideWindow(new URL(url, document.baseURI).href)
    return null
  }
  addEventListener('click', openOutside)
  addEventListener('auxclick', openOutside)
}

/** Disables the browser's shortcuts for new windows and tabs. */
function keepShortcuts() {
  // The listener is added anew for each key, so that it comes last: the page's own shortcuts go first.
  addEventListener('keydown', () => addEventListener('keydown', keepShortcut, { once: true }), {
    capture: true,
  })
}

function keepShortcut(event: KeyboardEvent) {
  // The browser's shortcuts for closing would end the whole application, whatever the user has bound.
  if ((event.ctrlKey || event.metaKey) && /^(?:[ntw]|f4)$/i.test(event.key)) event.preventDefault()
}

function openOutside(event: MouseEvent) {
  const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement)
  if (event.defaultPrevented || !link?.href || link.download) return
  const wantsWindow =
    event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || link.target === '_blank'
  if (!wantsWindow || event.button === 2) return
  event.preventDefault()
  void openOutsideWindow(link.href)
}
