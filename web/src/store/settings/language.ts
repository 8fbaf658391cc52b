/*
 * Keeps the chosen interface language in storage and applies it to the page. A pick loads its
 * texts first and then sets the preference, whose synchronous watcher switches the shown locale.
 * The same watcher also applies the stored language at the start, and one that another window
 * writes.
 */
import { toast } from '@tavro/ui'
import { watch } from 'vue'
import { i18n, prepareLocale } from '@/i18n'
import { isLocale, type Locale } from '@/constants/languages'
import { LANGUAGE_STORAGE_KEY, setShownLocale } from '@/i18n/catalogs'
import { updatePlatformUserLocale } from '@/lib/platform-user'
import { useUserStore } from '@/store/user'
import { createGeneration } from '@/utils/generation'
import { usePreference } from './preference'

/** The interface language. It changes only once its texts are there. */
export function useLanguage() {
  const language = usePreference<Locale>(LANGUAGE_STORAGE_KEY, (stored) => (isLocale(stored) ? stored : 'en'))
  const picks = createGeneration()

  async function setLanguage(code: Locale) {
    // Taken before the wait, so that a slower, earlier pick finds itself outdated and neither sets
    // the language nor shows a toast.
    const isNewest = picks.supersede()
    try {
      await prepareLocale(code)
    } catch (error) {
      logFailure(code, error)
      if (isNewest()) toast.error(i18n.global.t('settings.languageLoadFailed'))
      return
    }
    if (!isNewest()) return
    language.value = code
    // The watcher has already run by now, so the page has switched before the server is told, and
    // nothing waits for that call.
    if (useUserStore().userInfo.id) void updatePlatformUserLocale(code)
  }

  async function showStoredLanguage(code: Locale) {
    try {
      if (!i18n.global.availableLocales.includes(code)) await prepareLocale(code)
    } catch (error) {
      logFailure(code, error)
      return
    }
    // Another window may have chosen again while the texts were on their way.
    if (language.value === code) showLanguage(code)
  }
  watch(language, showStoredLanguage, { immediate: true, flush: 'sync' })

  return { language, setLanguage }
}

function showLanguage(code: Locale) {
  i18n.global.locale.value = code
  setShownLocale(code)
  document.documentElement.lang = code
}

const logFailure = (code: Locale, error: unknown) =>
  console.error('[settings] Failed to load language', code, error)
