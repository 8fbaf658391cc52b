/** The languages of the interface. For one that is added here, the compiler names what else it needs. */
export const LOCALE_OPTIONS = [
  { value: 'en', label: 'English' },
  { value: 'zh', label: '简体中文' },
  { value: 'ja', label: '日本語' },
] as const
export type Locale = (typeof LOCALE_OPTIONS)[number]['value']

export const isLocale = (value: unknown): value is Locale =>
  LOCALE_OPTIONS.some((option) => option.value === value)
