/*
 * Keeps the selected ids in a set that is replaced and never changed in place, since a shallowRef
 * notices nothing else. Additions go through select, and whatever takes ids away goes through
 * keepWhere. The mode has no flag of its own but follows from the size of the set.
 */
import { computed, shallowRef } from 'vue'

/** The sessions that are selected in one panel. Selection mode lasts while there are any. */
export function createSessionSelection() {
  const selectedIds = shallowRef<ReadonlySet<string>>(new Set())
  const isSelected = (id: string) => selectedIds.value.has(id)

  function keepWhere(isKept: (id: string) => boolean) {
    const kept = new Set([...selectedIds.value].filter(isKept))
    // A filter that drops nothing leaves the old set, so watchers aren't woken for no change.
    if (kept.size < selectedIds.value.size) selectedIds.value = kept
  }

  function select(id: string) {
    selectedIds.value = new Set(selectedIds.value).add(id)
  }

  const remove = (id: string) => keepWhere((each) => each !== id)

  return {
    selectedIds: computed(() => selectedIds.value),
    active: computed(() => selectedIds.value.size > 0),
    isSelected,
    select,
    remove,
    toggle: (id: string) => (isSelected(id) ? remove(id) : select(id)),
    // This only narrows: with a and b selected, retaining b and c leaves b.
    retain: (ids: readonly string[]) => keepWhere((id) => ids.includes(id)),
    clear: () => keepWhere(() => false),
  }
}

export type SessionSelection = ReturnType<typeof createSessionSelection>
