import type { Locale } from '@/i18n/catalogs'

export function detectLocale(): Locale {
  const tag = (globalThis.navigator?.language ?? '').toLowerCase()
  if (tag.startsWith('zh')) return 'zh'
  return tag.startsWith('ja') ? 'ja' : 'en'
}

/** The key of a language in the server's translations: "zh-CN" is found under "zh". */
export const localeKey = (language: string) => language.toLowerCase().replace(/[-_].*/, '')
