/** "A, B, and C" or "A、B、C". The platform's own Chinese and Japanese lists set no blank beside Latin names. */
export const joinNames = (names: string[], locale: string) =>
  locale.startsWith('en') ? new Intl.ListFormat(locale).format(names) : names.join('、')
