import type { UseQueryReturn } from '@pinia/colada'
import { computed } from 'vue'

export const isEnabled = ({ enable }: { enable?: boolean }) => enable !== false

export const enabledFirst = <Entry extends { enable?: boolean }>(entries: readonly Entry[] = []) => [
  ...entries.filter(isEnabled),
  ...entries.filter((entry) => !isEnabled(entry)),
]

type Read = Pick<UseQueryReturn, 'isLoading' | 'error'> & {
  data: { readonly value: unknown }
  refetch: () => unknown
}

/** Of the reads that a list needs. A failure counts only while its read has never succeeded. */
export function useReadState(...reads: Read[]) {
  const missing = () => reads.filter(({ data }) => data.value === undefined)
  return {
    isReady: computed(() => missing().length === 0),
    isBusy: computed(() => reads.some(({ isLoading }) => isLoading.value)),
    error: computed(() => missing().find(({ error }) => error.value)?.error.value ?? undefined),
    retry: () => missing().map((read) => read.refetch()),
  }
}
export type ReadState = ReturnType<typeof useReadState>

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
