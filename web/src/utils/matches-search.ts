/** Pasted titles hold spaces that nobody can type, and an input method writes wide letters and figures. */
const plain = (text: string) => text.normalize('NFKC').toLowerCase().replace(/\s/g, ' ')

/** What a search field finds: one of the texts holds what was typed, in any case. A blank field finds everything. */
export function matchesSearch(typed: string, texts: readonly (string | null | undefined)[]): boolean {
  const wanted = plain(typed.trim())
  return !wanted || texts.some((text) => text && plain(text).includes(wanted))
}
