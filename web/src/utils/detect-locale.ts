import { type Locale, LOCALE_OPTIONS } from '@/constants/languages'

export function detectLocale(): Locale {
  const tag = (globalThis.navigator?.language ?? '').toLowerCase()
  return LOCALE_OPTIONS.find(({ value }) => tag.startsWith(value))?.value ?? 'en'
}

/** The key of a language in the server's translations: "zh-CN" is found under "zh". */
export const localeKey = (language: string) => language.toLowerCase().replace(/[-_].*/, '')
