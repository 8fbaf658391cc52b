import { createContext } from 'reka-ui'
import { reactive, ref, shallowRef, watch } from 'vue'
import { fold } from './fold'

/** What the parts of a palette share. A search field of any kind can set `search`. */
export interface CommandState {
  search: string
  readonly filtered: {
    /** How many rows show. */
    readonly count: number
    /** 1 for a row that matches, 0 for one that doesn't. A row that came after the last search has no entry. */
    readonly items: ReadonlyMap<string, number>
    /** The groups that have a matching row. */
    readonly groups: ReadonlySet<string>
  }
  addGroup: (id: string) => void
  removeGroup: (id: string) => void
  /** Registers a row. If its text is a function, that is called when the user first searches. */
  addItem: (id: string, text: string | (() => string), groupId?: string) => void
  removeItem: (id: string, groupId?: string) => void
  /** The pointer has left this row. */
  leaveItem: (row: unknown) => void
}

export const [injectCommand, provideCommand] = createContext<CommandState>('Command')
export const [injectCommandGroup, provideCommandGroup] = createContext<{ id: string }>('CommandGroup')

export function createCommandState(leaveItem: CommandState['leaveItem']): CommandState {
  const texts = new Map<string, string | (() => string)>()
  const folded = new Map<string, string>()
  const groups = new Map<string, Set<string>>()
  const total = ref(0)
  const found = shallowRef({ count: 0, items: new Map<string, number>(), groups: new Set<string>() })

  const state: CommandState = reactive({
    search: '',
    filtered: {
      get count() {
        return state.search ? found.value.count : total.value
      },
      get items() {
        return found.value.items
      },
      get groups() {
        return found.value.groups
      },
    },
    addGroup(id) {
      if (!groups.has(id)) groups.set(id, new Set())
    },
    removeGroup: (id) => void groups.delete(id),
    addItem(id, text, groupId) {
      texts.set(id, text)
      total.value = texts.size
      if (groupId === undefined) return
      // Rows are mounted before the group around them.
      state.addGroup(groupId)
      groups.get(groupId)!.add(id)
    },
    removeItem(id, groupId) {
      texts.delete(id)
      folded.delete(id)
      total.value = texts.size
      if (groupId !== undefined) groups.get(groupId)?.delete(id)
    },
    leaveItem,
  })

  function foldedText(id: string, text: string | (() => string)) {
    const known = folded.get(id) ?? fold(typeof text === 'string' ? text : text())
    folded.set(id, known)
    return known
  }

  watch(
    () => state.search,
    (search) => {
      if (!search) return
      const wanted = fold(search)
      const items = new Map(
        [...texts].map(([id, text]) => [id, foldedText(id, text).includes(wanted) ? 1 : 0]),
      )
      const matching = [...groups].filter(([, ids]) => [...ids].some((id) => items.get(id)))
      found.value = {
        count: [...items.values()].filter(Boolean).length,
        items,
        groups: new Set(matching.map(([id]) => id)),
      }
    },
    { flush: 'sync' },
  )

  return state
}
