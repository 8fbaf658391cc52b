import { parseUrl } from '../addresses'

export const DESKTOP_PROTOCOL = 'tavro-cloud'

/** The one address through which the system browser hands a sign-in back. */
function isDesktopDeepLink(raw: unknown): raw is string {
  const url = parseUrl(raw)
  return url?.protocol === `${DESKTOP_PROTOCOL}:` && url.host === 'auth' && url.pathname === '/callback'
}

export function deepLinkFromArgv(argv: readonly string[]): string | undefined {
  return argv.find(isDesktopDeepLink)
}

/** Holds links back until there is a window to act on: before that, only the latest is kept. */
export function createDeepLinkQueue(dispatchDeepLink: (link: string) => void) {
  let pendingDeepLink: string | undefined
  let isOpen = false
  let onPending = () => {}
  const whenPending = new Promise<void>((resolve) => (onPending = resolve))

  return {
    queueOrDispatchDeepLink(raw: string) {
      if (!isDesktopDeepLink(raw)) return
      if (isOpen) return dispatchDeepLink(raw)
      pendingDeepLink = raw
      onPending()
    },
    /** Resolves with the first link that has to wait. */
    whenPending,
    hasPending: () => pendingDeepLink !== undefined,
    /** Ends the waiting: later links are dispatched at once. Answers the one that has waited. */
    open(): string | undefined {
      isOpen = true
      const link = pendingDeepLink
      pendingDeepLink = undefined
      return link
    },
    isOpen: () => isOpen,
  }
}
