/*
 * Downloads language catalogs on demand and translates keys outside of components.
 * `loadLocaleMessages` fills the map that `messagesFor` reads synchronously, so a language must
 * have loaded before a text can be found. The shown locale is only a fallback for that lookup.
 */
import { isLocale, type Locale } from '@/constants/languages'
import { safeLocalGet } from '@/utils/safe-storage'
import type { MessageCatalog } from './locales/join-namespaces'

export const LANGUAGE_STORAGE_KEY = 'language'

export const localeLoaders: Record<Locale, () => Promise<{ default: MessageCatalog }>> = {
  en: () => import('./locales/en'),
  zh: () => import('./locales/zh'),
  ja: () => import('./locales/ja'),
}

const loaded = new Map<Locale, MessageCatalog>()
/**
 * Keeps settled downloads as well, so a loaded language is not fetched twice.
 */
const pending = new Map<Locale, Promise<MessageCatalog>>()
let shownLocale: Locale | undefined

export function loadLocaleMessages(locale: Locale): Promise<MessageCatalog> {
  const known = pending.get(locale)
  if (known) return known
  const download = localeLoaders[locale]().then(
    (module) => {
      loaded.set(locale, module.default)
      return module.default
    },
    (error: unknown) => {
      pending.delete(locale) // so that the next call tries again
      throw error
    },
  )
  pending.set(locale, download)
  return download
}

export const loadedLocaleMessages = (locale: Locale) => loaded.get(locale)

export function setShownLocale(locale: Locale) {
  shownLocale = locale
}

/**
 * Never starts a download. It tries the asked language, the shown one, English, then whichever
 * loaded first.
 */
export function messagesFor(locale: Locale): MessageCatalog {
  const catalog =
    loaded.get(locale) ??
    (shownLocale && loaded.get(shownLocale)) ??
    loaded.get('en') ??
    loaded.values().next().value
  if (!catalog) throw new Error('[i18n] Locale messages read before any language loaded')
  return catalog
}

/** Translates a key for callers without a component, such as a store or a request. An unknown key gives an empty text. */
export function renderI18nMessage(key: string, args?: Record<string, unknown>): string {
  const stored = safeLocalGet(LANGUAGE_STORAGE_KEY)
  let node: string | MessageCatalog | undefined
  try {
    node = messagesFor(isLocale(stored) ? stored : 'en')
  } catch {
    return ''
  }
  for (const segment of key.trim().split('.')) {
    // Own keys only, so a segment like `constructor` finds nothing. A path that runs past a text
    // gives undefined.
    node = typeof node === 'object' && Object.hasOwn(node, segment) ? node[segment] : undefined
  }
  if (typeof node !== 'string') return ''
  return fillPlaceholders(node, args).trim()
}

function fillPlaceholders(text: string, args?: Record<string, unknown>): string {
  if (!args) return text
  // With `{ n: 3 }`, "{n} of {max}" becomes "3 of {max}": a missing, null or object value leaves
  // its placeholder standing.
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    const value = Object.hasOwn(args, name) ? args[name] : undefined
    return ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : placeholder
  })
}
