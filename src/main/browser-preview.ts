import type { BrowserPreviewBounds, BrowserPreviewSuspension } from '../shared/bridge'
import { parseUrl } from './addresses'
import type { AppWindow, ChildView, ChildViews, Rectangle, Size } from './platform'
import type { Shell } from './shell'

const MAX_PREVIEWS = 16
const MAX_ID_LENGTH = 128
const MAX_CAPTURE_SIDE = 1600
const SESSIONS_PATH = '/api/v1/browser-sessions/'
const OUTSIDE_DEPLOYMENT = 'browser preview URL outside configured deployment'

/** The launch address of a browser session, and the session's own origin, from which all its pages come. */
export function previewOrigins(baseUrl: string, raw: unknown): { launch: string; preview: string } {
  if (typeof raw !== 'string') throw new Error('invalid browser preview URL')
  const base = parseUrl(baseUrl)
  const url = parseUrl(raw)
  if (!base || !url) throw new Error(OUTSIDE_DEPLOYMENT)
  const prefix = base.pathname.replace(/\/$/, '') + SESSIONS_PATH
  const [, session] = /^([\da-f]{32})\/launch$/.exec(url.pathname.slice(prefix.length)) ?? []
  const isInside =
    /^https?:$/.test(base.protocol) &&
    url.origin === base.origin &&
    url.pathname.startsWith(prefix) &&
    !url.username &&
    !url.password &&
    // An empty query or fragment is refused, too.
    !/[?#]/.test(url.href)
  if (!session || !isInside) throw new Error(OUTSIDE_DEPLOYMENT)
  return { launch: url.href, preview: `${base.protocol}//${session}.browser.${base.host}` }
}

/** Converts bounds on the page to bounds in the window; null when nothing of them is visible. */
export function previewBounds(raw: unknown, size: Size, zoom: number): Rectangle | null {
  if (raw === null) return null
  const { x, y, width, height } = (raw ?? {}) as BrowserPreviewBounds
  const isValid = [x, y, width, height].every(Number.isFinite) && width >= 0 && height >= 0
  if (!isValid) throw new Error('invalid browser preview bounds')
  const left = clamp(Math.round(x * zoom), 0, size.width)
  const top = clamp(Math.round(y * zoom), 0, size.height)
  const right = clamp(Math.round((x + width) * zoom), left, size.width)
  const bottom = clamp(Math.round((y + height) * zoom), top, size.height)
  if (right <= left || bottom <= top) return null
  return { x: left, y: top, width: right - left, height: bottom - top }
}

const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), max)

interface Preview {
  view: ChildView
  owner: AppWindow
  bounds: Rectangle | null
}

/** While `paused`, still images replace the views, so that the page's own layers can lie over them. */
interface Suspension {
  paused: boolean
  revision: number
  captures: Map<string, Promise<string>>
}

/** Native views of the server's browser sessions, each confined to its own session. */
export class DesktopBrowserPreviews {
  readonly #views: ChildViews
  readonly #previews = new Map<string, Preview>()
  readonly #suspensions = new Map<AppWindow, Suspension>()
  readonly #hooked = new WeakSet<AppWindow>()

  constructor(views: ChildViews) {
    this.#views = views
  }

  /** Resolves when the session's page has arrived. The view stays hidden until `layout` gives it bounds. */
  async open(owner: AppWindow, baseUrl: string, id: unknown, rawUrl: unknown): Promise<void> {
    if (typeof id !== 'string' || !id || id.length > MAX_ID_LENGTH) {
      throw new Error('invalid browser preview ID')
    }
    const { launch, preview: origin } = previewOrigins(baseUrl, rawUrl)
    this.close(id)
    if (this.#previews.size >= MAX_PREVIEWS) throw new Error('too many browser previews')

    const view = this.#views.create(owner)
    const preview: Preview = { view, owner, bounds: null }
    this.#previews.set(id, preview)
    view.contents.onNavigation((navigation) => {
      if (navigation.isMainFrame && !isWithinSession(navigation.url, launch, origin))
        navigation.preventDefault()
    })
    view.contents.onWindowOpen(() => {})
    this.#followOwner(owner)
    try {
      await view.load(launch)
    } catch (error) {
      // The preview was closed or replaced meanwhile: its failure no longer matters.
      if (this.#previews.get(id) !== preview) return
      this.close(id)
      throw error
    }
  }

  layout(owner: AppWindow, id: string, raw: unknown) {
    const preview = this.#previews.get(id)
    if (preview?.owner !== owner) return
    const { zoom, ...size } = this.#views.area(owner)
    preview.bounds = previewBounds(raw, size, zoom)
    if (preview.bounds) preview.view.setBounds(preview.bounds)
    this.#show(preview)
  }

  close(id: string) {
    const preview = this.#previews.get(id)
    if (!preview) return
    this.#previews.delete(id)
    this.#suspensions.get(preview.owner)?.captures.delete(id)
    preview.view.close()
  }

  closeOwner(owner: AppWindow) {
    for (const [id, preview] of this.#previews) if (preview.owner === owner) this.close(id)
    this.#suspensions.delete(owner)
  }

  /** Hides the owner's views behind still images, or shows them again. */
  suspend(owner: AppWindow, paused: boolean): BrowserPreviewSuspension {
    const before = this.#suspensions.get(owner)
    if (before?.paused && paused) return describe(before)
    const suspension: Suspension = {
      paused,
      revision: (before?.revision ?? 0) + 1,
      captures: new Map(),
    }
    this.#suspensions.set(owner, suspension)
    for (const [id, preview] of this.#previews) {
      if (preview.owner !== owner) continue
      if (paused && preview.bounds) suspension.captures.set(id, this.#capture(preview, suspension))
      const hadFocus = paused && preview.view.hasFocus()
      this.#show(preview)
      if (hadFocus) this.#views.focusPage(owner)
    }
    return describe(suspension)
  }

  /** The still image of a view, empty when there is none or it is no longer wanted. */
  async snapshot(owner: AppWindow, revision: number, id: string): Promise<string> {
    const suspension = this.#suspensions.get(owner)
    if (!suspension?.paused || suspension.revision !== revision) return ''
    const capture = suspension.captures.get(id)
    const image = await capture
    return capture && suspension.captures.get(id) === capture && image ? image : ''
  }

  async #capture({ view, owner }: Preview, suspension: Suspension): Promise<string> {
    const image = await view.capture(MAX_CAPTURE_SIDE).catch(() => '')
    return this.#suspensions.get(owner) === suspension ? image : ''
  }

  #show({ view, owner, bounds }: Preview) {
    view.setVisible(bounds !== null && !this.#suspensions.get(owner)?.paused)
  }

  #followOwner(owner: AppWindow) {
    if (this.#hooked.has(owner)) return
    this.#hooked.add(owner)
    const close = () => this.closeOwner(owner)
    owner.onClosed(close)
    owner.onLeaveDocument(close)
  }
}

function isWithinSession(raw: string, launch: string, origin: string): boolean {
  const url = parseUrl(raw)
  if (!url || url.username || url.password) return false
  return url.href === launch || url.origin === origin
}

const describe = ({ revision, captures }: Suspension) => ({ revision, ids: [...captures.keys()] })

/** Registers the channels of the previews, on desktops that have child views. */
export function registerBrowserPreviews({ platform, channels, server }: Shell) {
  if (!platform.childViews) return
  const previews = new DesktopBrowserPreviews(platform.childViews)
  channels.handle('desktop:browser-preview:open', (window, id, url) =>
    previews.open(window, server.upstreamBaseUrl(), id, url),
  )
  channels.handle('desktop:browser-preview:layout', (window, id, bounds) =>
    previews.layout(window, String(id), bounds),
  )
  channels.handle('desktop:browser-preview:close', (_window, id) => previews.close(String(id)))
  channels.handle('desktop:browser-preview:suspend', (window, paused) => {
    if (typeof paused !== 'boolean') throw new Error('invalid browser preview suspension')
    return previews.suspend(window, paused)
  })
  channels.handle('desktop:browser-preview:snapshot', (window, revision, id) => {
    if (!Number.isSafeInteger(revision)) throw new Error('invalid browser preview revision')
    if (typeof id !== 'string') throw new Error('invalid browser preview ID')
    return previews.snapshot(window, revision as number, id)
  })
}
