import { computed } from 'vue'

/** The parts of a query that `useCombinedReads` looks at. */
export interface Read {
  data: { readonly value: unknown }
  error: { readonly value: unknown }
  isLoading: { readonly value: boolean }
  refetch: () => unknown
}

/** Combines the reads that a list or a picker needs. A failure counts only while its read has never succeeded. */
export function useCombinedReads(...reads: Read[]) {
  const missing = () => reads.filter(({ data }) => data.value === undefined)
  return {
    isReady: computed(() => missing().length === 0),
    isBusy: computed(() => reads.some(({ isLoading }) => isLoading.value)),
    error: computed(() => missing().find(({ error }) => error.value)?.error.value ?? undefined),
    retry: () => missing().map((read) => read.refetch()),
  }
}
export type ReadState = ReturnType<typeof useCombinedReads>
