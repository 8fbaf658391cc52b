/**
 * Everything that is written to one provider goes through one queue, from its draft to its deletion. So a draft is
 * created once, whatever is clicked in whichever order, and a later write never loses to an earlier one.
 */
import { useQueryCache } from '@pinia/colada'
import { ref, shallowReactive } from 'vue'
import { useRefresh } from '@/composables/api/useProviderModelCatalog'

type WriteKind = 'save' | 'switch' | 'delete' | 'create'

export interface ProviderWrites<Entry> {
  /** For the pane: the same for a draft and the record made of it, and never the same for two providers. */
  key: symbol
  isRunning: (...kinds: WriteKind[]) => boolean
  /** Runs after all earlier writes, with the record as they left it: none while it is a draft. */
  run: <Result>(
    kind: WriteKind,
    work: (stored: Stored<Entry> | undefined) => Promise<Result>,
  ) => Promise<Result>
  /** A write of the switch, which shows `value` until the write has ended. */
  runSwitch: (value: boolean, work: (stored: Stored<Entry> | undefined) => Promise<unknown>) => Promise<void>
  pendingEnable: () => boolean | undefined
  /** Shows the server's answer at once, before the list is read again. */
  show: (answer: Entry) => Stored<Entry>
  forget: () => void
}
export type Stored<Entry> = Entry & { id: string }

interface Options<Entry> {
  listKey: string
  /** Other entries that a write makes stale. */
  alsoStale?: string[]
  draftName: (draft: Entry) => string
  /** Called in the tick in which the list changes, so that the address can follow; with no record after a deletion. */
  onReplaced?: (writes: ProviderWrites<Entry>, record: Entry | undefined) => void
}

export function useProviderWrites<Entry extends { id?: string }>({
  listKey,
  alsoStale = [],
  draftName,
  onReplaced,
}: Options<Entry>) {
  const cache = useQueryCache()
  const refresh = useRefresh()
  const queues = new Map<string, ProviderWrites<Entry>>()
  const nameOf = (entry: Entry) => (entry.id ? `id:${entry.id}` : `draft:${draftName(entry)}`)
  const list = () => cache.getQueryData<Entry[]>([listKey]) ?? []

  function createQueue(first: Entry): ProviderWrites<Entry> {
    let known = first
    let tail: Promise<unknown> = Promise.resolve()
    const running = shallowReactive<WriteKind[]>([])
    const pendingEnable = ref<boolean>()
    const stored = () =>
      known.id ? { ...(list().find(({ id }) => id === known.id) ?? known), id: known.id } : undefined

    const writes: ProviderWrites<Entry> = {
      key: Symbol(),
      isRunning: (...kinds) => running.some((kind) => kinds.includes(kind)),
      pendingEnable: () => pendingEnable.value,
      run(kind, work) {
        running.push(kind)
        const result = tail
          .then(() => work(stored()))
          .finally(() => {
            running.shift()
            refresh(listKey, ...alsoStale)
          })
        // The caller hears of a failure; the next write runs all the same.
        tail = Promise.allSettled([result])
        return result
      },
      async runSwitch(value, work) {
        pendingEnable.value = value
        try {
          await writes.run('switch', work)
        } finally {
          pendingEnable.value = undefined
        }
      },
      show(answer) {
        const { id } = answer
        if (!id) {
          // An update may answer nothing: the list brings its result.
          const before = stored()
          if (!before) throw new Error('provider creation returned no id')
          return before
        }
        const wasDraft = !known.id
        queues.delete(nameOf(known))
        known = answer
        queues.set(nameOf(known), writes)
        const isListed = list().some((each) => each.id === id)
        cache.setQueryData(
          [listKey],
          isListed ? list().map((each) => (each.id === id ? answer : each)) : [answer, ...list()],
        )
        if (wasDraft) onReplaced?.(writes, answer)
        // Also drops a read that began before this write.
        refresh(listKey)
        return { ...answer, id }
      },
      forget() {
        cache.setQueryData(
          [listKey],
          list().filter(({ id }) => id !== known.id),
        )
        onReplaced?.(writes, undefined)
      },
    }
    return writes
  }

  return (entry: Entry): ProviderWrites<Entry> => {
    const writes = queues.get(nameOf(entry)) ?? createQueue(entry)
    queues.set(nameOf(entry), writes)
    return writes
  }
}
