import type { ListboxRow } from '@/composables/useListboxKeyboard'

export type SearchableSelectOption = {
  /** Unique in the list. */
  value: string
  label: string
  /** Searched, like the label; it may be computed when it is first read. */
  readonly description?: string
  keywords?: readonly string[]
  group?: string
  groupLabel?: string
  /** Passed on to the slots. */
  meta?: unknown
}
export type OptionGroup = { key: string; label: string; items: SearchableSelectOption[] }
export type SelectRow = ListboxRow<SearchableSelectOption, OptionGroup>

const UNGROUPED = '__ungrouped__'

function matches({ label, description, keywords = [] }: SearchableSelectOption, keyword: string): boolean {
  return [label, description, ...keywords].filter(Boolean).join(' ').toLowerCase().includes(keyword)
}

/** The rows that a search leaves, group by group, in the order in which the groups first occur. */
export function buildSelectRows(
  options: readonly SearchableSelectOption[],
  search: string,
  withHeaders: boolean,
): SelectRow[] {
  const keyword = search.trim().toLowerCase()
  const groups = new Map<string, OptionGroup>()
  for (const option of options) {
    if (keyword && !matches(option, keyword)) continue
    const { group: key = UNGROUPED, groupLabel, group } = option
    const known = groups.get(key)
    if (known) known.items.push(option)
    else groups.set(key, { key, label: groupLabel || group || '', items: [option] })
  }

  let posinset = 0
  return [...groups.values()].flatMap((group): SelectRow[] => [
    ...(withHeaders && group.label ? [{ type: 'header' as const, key: `header:${group.key}`, group }] : []),
    ...group.items.map((option) => ({
      type: 'item' as const,
      key: option.value,
      option,
      posinset: ++posinset,
    })),
  ])
}
