import { trimmedText } from '../../shared/records'
import { parseUrl } from '../addresses'
import type { Navigation, PageContents } from '../platform'

const EXTERNAL_PROTOCOLS = ['http:', 'https:', 'mailto:']
const ALLOWED_SUBFRAME_TARGET_PREFIXES = ['blob:', 'about:blank', 'about:srcdoc', 'chrome-extension:']
/** Frames that hold previews of files or of what a bot wrote. */
const PREVIEW_SUBFRAME_PREFIXES = ['blob:', 'about:srcdoc', 'data:', 'chrome-extension:']
const PREVIEW_ANCESTOR_PREFIXES = [...PREVIEW_SUBFRAME_PREFIXES, 'about:blank']

function normalizeExternalUrl(raw: unknown) {
  const url = trimmedText(raw)
  const protocol = parseUrl(url)?.protocol ?? ''
  return { url, protocol, supported: EXTERNAL_PROTOCOLS.includes(protocol) }
}

export interface NavigationGuardInput {
  targetUrl: string
  isMainFrame: boolean
  isTrustedTarget: boolean
  frameUrl?: string
  initiatorUrl?: string
  /** The addresses from the frame's parent up to, not including, the main frame. */
  ancestorUrls?: readonly string[]
}

export type NavigationGuardAction = { kind: 'allow' } | { kind: 'external' | 'block'; url: string }

/** Keeps the window on the application's page, and links in shown content out of their preview. */
export function resolveNavigationGuardAction(input: NavigationGuardInput): NavigationGuardAction {
  const { targetUrl, isMainFrame, isTrustedTarget } = input
  if (isMainFrame ? isTrustedTarget : !startsInPreview(input)) return { kind: 'allow' }
  const { url, supported } = normalizeExternalUrl(targetUrl)
  return supported ? { kind: 'external', url } : { kind: 'block', url: url || targetUrl }
}

function startsInPreview({ targetUrl, frameUrl, initiatorUrl, ancestorUrls = [] }: NavigationGuardInput) {
  if (hasAnyUrlPrefix(targetUrl, ALLOWED_SUBFRAME_TARGET_PREFIXES)) return false
  if (!ancestorUrls.every((url) => hasAnyUrlPrefix(url, PREVIEW_ANCESTOR_PREFIXES))) return false
  return [frameUrl, initiatorUrl].some((url) => hasAnyUrlPrefix(url, PREVIEW_SUBFRAME_PREFIXES))
}

function hasAnyUrlPrefix(raw: string | undefined, prefixes: readonly string[]) {
  const url = raw?.trim().toLowerCase() ?? ''
  return prefixes.some((prefix) => url.startsWith(prefix))
}

export interface ExternalLinkHooks {
  isTrustedRendererNavigation: (url: string) => boolean
  /** Takes a provider's sign-in to the system browser; true when it did. */
  handOffOAuthNavigation: (navigation: Navigation, url: string) => boolean
  openExternal: (url: string) => Promise<void>
}

export function createExternalLinks(hooks: ExternalLinkHooks) {
  const { isTrustedRendererNavigation, handOffOAuthNavigation, openExternal } = hooks

  function openOrLog(url: string, failure: string) {
    openExternal(url).catch((error: unknown) => console.error(failure, url, error))
  }

  /** Web and mail addresses go to the system browser; no page ever gets a window of its own. */
  function attachGuestWindowOpenGuard(contents: PageContents) {
    contents.onWindowOpen((raw) => {
      const { url, supported } = normalizeExternalUrl(raw)
      // The page's own addresses work only in this window, and not in the system browser.
      if (supported && !isTrustedRendererNavigation(url)) openOrLog(url, 'failed to open external URL')
      else console.warn('blocked unsupported window.open URL', url || raw)
    })
  }

  function attachExternalLinkGuards(contents: PageContents) {
    attachGuestWindowOpenGuard(contents)
    contents.onNavigation((navigation) => {
      const { url, isMainFrame, frameUrl, initiatorUrl, ancestorUrls } = navigation
      if (isMainFrame && handOffOAuthNavigation(navigation, url)) return
      const action = resolveNavigationGuardAction({
        targetUrl: url,
        isMainFrame,
        isTrustedTarget: isTrustedRendererNavigation(url),
        frameUrl,
        initiatorUrl,
        ancestorUrls,
      })
      if (action.kind === 'allow') return
      navigation.preventDefault()
      const frame = isMainFrame ? '' : 'subframe '
      if (action.kind === 'block') console.warn(`blocked untrusted ${frame}navigation URL`, action.url)
      else openOrLog(action.url, `failed to open external ${frame}navigation URL`)
    })
  }

  /** Opens an address that the page names; throws for schemes that aren't supported. */
  async function openExternalUrl(raw: unknown) {
    const { url, supported } = normalizeExternalUrl(raw)
    if (!supported) {
      const shown = url || String(raw ?? '')
      console.warn('blocked unsupported external URL', shown)
      throw new Error(`Unsupported external URL: ${shown || 'empty URL'}`)
    }
    await openExternal(url)
  }

  return { attachGuestWindowOpenGuard, attachExternalLinkGuards, openExternalUrl }
}
