import type { Locale } from '@/i18n/catalogs'

export function detectLocale(): Locale {
  const tag = (globalThis.navigator?.language ?? '').toLowerCase()
  if (tag.startsWith('zh')) return 'zh'
  return tag.startsWith('ja') ? 'ja' : 'en'
}
