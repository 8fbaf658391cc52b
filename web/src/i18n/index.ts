import { computed } from 'vue'
import { createI18n } from 'vue-i18n'
import { isLocale, type Locale, LOCALE_OPTIONS } from '@/constants/languages'
import { showBootFailure } from '@/lib/boot-splash'
import { isChunkLoadError, reloadForChunkLoadError } from '@/lib/chunk-load-error'
import { detectLocale } from '@/utils/detect-locale'
import { safeLocalGet, safeLocalSet } from '@/utils/safe-storage'
import { LANGUAGE_STORAGE_KEY, loadedLocaleMessages, loadLocaleMessages, setShownLocale } from './catalogs'
import type { MessageCatalog } from './locales/join-namespaces'

export { LOCALE_OPTIONS }

export function getInitialLocale(): Locale {
  const stored = safeLocalGet(LANGUAGE_STORAGE_KEY)
  if (isLocale(stored)) return stored
  const detected = detectLocale()
  safeLocalSet(LANGUAGE_STORAGE_KEY, detected)
  return detected
}

const startingLocale = getInitialLocale()
setShownLocale(startingLocale)

export const i18n = createI18n({
  legacy: false,
  locale: startingLocale as string,
  fallbackLocale: 'en',
  // Six texts show command syntax in angle brackets; no text is ever drawn as markup.
  warnHtmlMessage: false,
  missingWarn: false,
  fallbackWarn: false,
  messages: Object.fromEntries(
    LOCALE_OPTIONS.flatMap(({ value }) => {
      const catalog = loadedLocaleMessages(value)
      return catalog ? [[value, catalog]] : []
    }),
  ) as Record<string, MessageCatalog>,
})

export async function prepareLocale(locale: Locale) {
  const catalog = await loadLocaleMessages(locale)
  const { availableLocales, setLocaleMessage } = i18n.global
  if (!availableLocales.includes(locale)) setLocaleMessage(locale, catalog)
}

/** Settles once the texts of the starting language are there; the page mounts after it. */
export const i18nReady: Promise<void> = prepareStartingLocale()

async function prepareStartingLocale() {
  try {
    return await prepareLocale(startingLocale)
  } catch (error) {
    if (!isChunkLoadError(error)) {
      console.error('[i18n] Failed to load locale messages', error)
      return
    }
    if (await reloadForChunkLoadError()) {
      console.warn('[i18n] Locale chunk failed to load, reloading...', error)
      return await new Promise<void>(() => {})
    }
    console.error('[i18n] Locale chunk failed to load again after a reload', error)
    return await startInEnglish(error)
  }
}

/** Starts without the chosen language rather than not at all: in English, else with a message and a reload button. */
async function startInEnglish(cause: unknown) {
  try {
    if (startingLocale === 'en') throw cause
    await prepareLocale('en')
  } catch {
    showBootFailure(cause instanceof Error ? cause.message : String(cause))
    await new Promise<void>(() => {})
  }
}

/** Downloads every language ahead of need; a failed one is downloaded again when it is picked. */
export function preloadLocales() {
  for (const { value } of LOCALE_OPTIONS) loadLocaleMessages(value).catch(() => {})
}

/** A catalog text that follows the shown language. */
export const i18nRef = (key: string) => computed(() => i18n.global.t(key))
