/**
 * Recovery from script chunks and stylesheets that fail to load: load a stylesheet again,
 * or reload the page, at most once a minute.
 */
const STYLESHEET_MARKER = 'Unable to preload CSS for '
const CHUNK_FAILURES = [
  'Failed to fetch dynamically imported module',
  'Importing a module script failed',
  'error loading dynamically imported module',
  STYLESHEET_MARKER,
]
const RELOADED_AT_KEY = 'tavro:chunk-reload-at'
const RELOAD_COOLDOWN_MS = 60_000
const ANSWER_LIMIT_MS = 10_000

const failedStylesheets = new Set<string>()
const pendingStylesheets = new Map<string, Promise<void>>()

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

export function isChunkLoadError(error: unknown): boolean {
  const message = messageOf(error)
  return CHUNK_FAILURES.some((failure) => message.includes(failure))
}

function failedStylesheetOf(error: unknown): string | undefined {
  const message = messageOf(error)
  const start = message.indexOf(STYLESHEET_MARKER)
  return start < 0 ? undefined : message.slice(start + STYLESHEET_MARKER.length).trim()
}

if (typeof window !== 'undefined') {
  window.addEventListener('vite:preloadError', (event) => {
    const href = failedStylesheetOf((event as Event & { payload?: unknown }).payload)
    if (href) failedStylesheets.add(href)
  })
}

export function loadStylesheet(href: string): Promise<void> {
  const running = pendingStylesheets.get(href)
  if (running) return running
  for (const link of document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')) {
    if (link.href === href || link.getAttribute('href') === href) link.remove()
  }
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.crossOrigin = 'anonymous'
  link.href = href
  const load = new Promise<void>((resolve, reject) => {
    link.onerror = () => {
      link.remove()
      reject(new Error(STYLESHEET_MARKER + href))
    }
    link.onload = () => {
      failedStylesheets.delete(href)
      resolve()
    }
  }).finally(() => pendingStylesheets.delete(href))
  pendingStylesheets.set(href, load)
  document.head.append(link)
  return load
}

/** Wraps a lazy loader, so that it also loads stylesheets again that failed earlier. */
export function withStylesheetRecovery<Module>(load: () => Promise<Module>): () => Promise<Module> {
  const ownFailures = new Set<string>()
  return async () => {
    let module: Module
    try {
      module = await load()
    } catch (error) {
      const href = failedStylesheetOf(error)
      if (href) ownFailures.add(href)
      throw error
    }
    await Promise.allSettled(
      [...failedStylesheets].map((href) => loadStylesheet(href).then(() => ownFailures.delete(href))),
    )
    for (const href of ownFailures) {
      if (failedStylesheets.has(href)) throw new Error(STYLESHEET_MARKER + href)
    }
    return module
  }
}

/**
 * Reloads the page, at the given address if there is one: after a new release, the missing code has other names. Not
 * twice within a minute, and not while the server is away: the browser's error page would take the place of everything
 * that still works. Tells whether it is reloading.
 */
export async function reloadForChunkLoadError(address?: string): Promise<boolean> {
  const signal = AbortSignal.timeout(ANSWER_LIMIT_MS)
  const answer = await fetch(window.location.href, { cache: 'no-store', signal }).catch(() => undefined)
  if (!answer?.ok) return false
  try {
    const last = Number(window.sessionStorage.getItem(RELOADED_AT_KEY))
    // The absolute difference also holds when the clock moved backwards.
    if (last && Math.abs(Date.now() - last) < RELOAD_COOLDOWN_MS) return false
    window.sessionStorage.setItem(RELOADED_AT_KEY, String(Date.now()))
  } catch {
    return false
  }
  if (address) window.history.pushState(null, '', address)
  window.location.reload()
  return true
}

/** Loads what the page is of no use without: if its code is missing, the page is loaded anew. */
export async function loadOrReload<Module>(load: () => Promise<Module>): Promise<Module> {
  try {
    return await load()
  } catch (error) {
    if (!isChunkLoadError(error) || !(await reloadForChunkLoadError())) throw error
    console.warn('[page] code failed to load, reloading...', error)
    return new Promise<never>(() => {})
  }
}
