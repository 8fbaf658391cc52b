/** What a search field finds: one of the texts holds what was typed, in any case. A blank field finds everything. */
export function matchesSearch(typed: string, texts: readonly (string | null | undefined)[]): boolean {
  const wanted = typed.trim().toLowerCase()
  return !wanted || texts.some((text) => text?.toLowerCase().includes(wanted))
}
