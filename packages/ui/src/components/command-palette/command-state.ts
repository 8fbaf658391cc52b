import { createContext } from 'reka-ui'
import { reactive, shallowReactive, watch } from 'vue'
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
  addItem: (id: string, text: string, groupId?: string) => void
  removeItem: (id: string, groupId?: string) => void
  /** The pointer has left this row. */
  leaveItem: (row: unknown) => void
}

export const [injectCommand, provideCommand] = createContext<CommandState>('Command')
export const [injectCommandGroup, provideCommandGroup] = createContext<{ id: string }>('CommandGroup')

export function createCommandState(leaveItem: CommandState['leaveItem']): CommandState {
  const texts = shallowReactive(new Map<string, string>())
  const groups = new Map<string, Set<string>>()
  const result = shallowReactive({
    count: 0,
    items: new Map<string, number>(),
    groups: new Set<string>(),
  })

  const state: CommandState = reactive({
    search: '',
    filtered: {
      get count() {
        return state.search ? result.count : texts.size
      },
      get items() {
        return result.items
      },
      get groups() {
        return result.groups
      },
    },
    addGroup(id) {
      if (!groups.has(id)) groups.set(id, new Set())
    },
    removeGroup: (id) => void groups.delete(id),
    addItem(id, text, groupId) {
      texts.set(id, fold(text))
      if (groupId === undefined) return
      // Rows are mounted before the group around them.
      state.addGroup(groupId)
      groups.get(groupId)!.add(id)
    },
    removeItem(id, groupId) {
      texts.delete(id)
      if (groupId !== undefined) groups.get(groupId)?.delete(id)
    },
    leaveItem,
  })

  watch(
    () => state.search,
    (search) => {
      if (!search) return
      const wanted = fold(search)
      const scores = new Map<string, number>()
      for (const [id, text] of texts) scores.set(id, text.includes(wanted) ? 1 : 0)
      const matches = (id: string) => scores.get(id) === 1
      result.items = scores
      result.count = [...scores.keys()].filter(matches).length
      result.groups = new Set([...groups].filter(([, ids]) => [...ids].some(matches)).map(([id]) => id))
    },
    { flush: 'sync' },
  )

  return state
}
