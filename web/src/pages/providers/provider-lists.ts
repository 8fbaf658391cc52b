export const isEnabled = ({ enable }: { enable?: boolean }) => enable !== false

export const enabledFirst = <Entry extends { enable?: boolean }>(entries: readonly Entry[] = []) => [
  ...entries.filter(isEnabled),
  ...entries.filter((entry) => !isEnabled(entry)),
]

/** The cards of all sections are paged as one sequence; a section without a card on the page is left out. */
export function pageSections<Section extends { cards: unknown[] }>(
  sections: Section[],
  page: number,
  pageSize: number,
): Section[] {
  let start = (page - 1) * pageSize
  return sections.flatMap((section) => {
    const cards = section.cards.slice(Math.max(start, 0), Math.max(start + pageSize, 0))
    start -= section.cards.length
    return cards.length > 0 ? [{ ...section, cards }] : []
  })
}
