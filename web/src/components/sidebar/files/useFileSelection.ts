import type { ContainerFileEntry } from '@tavro/sdk'
import { ref, shallowReactive } from 'vue'
import { isAtOrBelow } from '@/utils/paths'

export type FileSelection = ReturnType<typeof useFileSelection>

/** The entries that are ticked for a download or a deletion, by path, in the order in which they were ticked. */
export function useFileSelection() {
  const entries = shallowReactive(new Map<string, ContainerFileEntry>())
  const selectionMode = ref(false)

  return {
    entries,
    selectionMode,
    toggleSelection(entry: ContainerFileEntry, selected: boolean) {
      if (!entry.path) return
      if (!selected) {
        entries.delete(entry.path)
        return
      }
      entries.set(entry.path, entry)
      selectionMode.value = true
    },
    /** Unticks what is no longer at its path, and what was inside it. */
    forget(gone: string) {
      for (const path of entries.keys()) if (isAtOrBelow(path, gone)) entries.delete(path)
    },
    toggleSelectionMode() {
      selectionMode.value = !selectionMode.value
      entries.clear()
    },
  }
}
