/**
 * Everything that is written to one provider goes through one queue, from its draft to its deletion. So a draft is
 * created once, whatever is clicked in whichever order, and a later write never loses to an earlier one. A queue with work
 * left outlives the page, and stays with its team.
 */
import { useQueryCache } from '@pinia/colada'
import { defineStore } from 'pinia'
import { markRaw, onScopeDispose, shallowReactive } from 'vue'
import { useRefresh } from '@/composables/api/useProviderModelCatalog'
import { getCurrentTeamId, teamHeader } from '@/lib/api-client'
import { onAuthSessionCleared } from '@/lib/auth-session'

type WriteKind = 'save' | 'switch' | 'delete' | 'create'
type TeamRequest = { headers: Record<string, string>; throwOnError: true }

export interface ProviderWrites<Entry> {
  /** The key of the provider's pane. A draft and the record made of it have the same one. */
  key: symbol
  /** Options for every request of a write: they name the provider's team, which may no longer be the current one. */
  request: TeamRequest
  isRunning: (...kinds: WriteKind[]) => boolean
  /** An open draft stays, and so does what is typed in it, when a colleague sets up the same provider. */
  isDraft: () => boolean
  /** Runs after all earlier writes, and passes the record as they left it, or undefined for a draft. */
  run: <Result>(
    kind: WriteKind,
    work: (stored: Stored<Entry> | undefined) => Promise<Result>,
  ) => Promise<Result>
  /** Shows the server's answer at once, before the list is read again. */
  show: (answer: Entry) => Stored<Entry>
  forget: () => void
}
export type Stored<Entry> = Entry & { id: string }

interface Options<Entry> {
  listKey: string
  /** Other entries that a write makes stale. */
  alsoStale?: string[]
  /** The same for a draft and for the record made of it. */
  draftName: (entry: Entry) => string
  /** Called in the tick in which the list changes, so that the address can follow; with no record after a deletion. */
  onReplaced?: (writes: ProviderWrites<Entry>, record: Entry | undefined) => void
}

/** The queues of writes, by team, list and provider. */
const useQueues = defineStore('provider-writes', () => {
  const queues = markRaw(new Map<string, unknown>())
  onScopeDispose(onAuthSessionCleared(() => queues.clear()))
  return { queues }
})

interface Queue<Entry> {
  writes: ProviderWrites<Entry>
  /** The page that asked for the queue last. */
  page?: Pick<Options<Entry>, 'onReplaced'>
  isIdle: () => boolean
}

export function useProviderWrites<Entry extends { id?: string }>({
  listKey,
  alsoStale = [],
  draftName,
  onReplaced,
}: Options<Entry>) {
  const cache = useQueryCache()
  const refresh = useRefresh()
  const queues = useQueues().queues as Map<string, Queue<Entry>>
  const nameOf = (teamId: string, entry: Entry) =>
    `${teamId}/${listKey}/${entry.id ?? `draft:${draftName(entry)}`}`
  const list = () => cache.getQueryData<Entry[]>([listKey]) ?? []

  const page = { onReplaced }
  onScopeDispose(() => {
    for (const [name, queue] of queues) {
      if (queue.page !== page) continue
      queue.page = undefined
      // A queue keeps the page that made it in memory.
      if (queue.isIdle()) queues.delete(name)
    }
  })

  function createQueue(teamId: string, first: Entry): Queue<Entry> {
    let known = first
    let tail: Promise<unknown> = Promise.resolve()
    const running = shallowReactive<WriteKind[]>([])
    const stored = () =>
      known.id ? { ...(list().find(({ id }) => id === known.id) ?? known), id: known.id } : undefined
    /** The cached list is another one after a team switch or a sign-out. */
    const ownsList = () => teamId === getCurrentTeamId() && queues.get(nameOf(teamId, known)) === queue

    const writes: ProviderWrites<Entry> = {
      key: Symbol(),
      request: { headers: teamHeader(teamId), throwOnError: true },
      isRunning: (...kinds) => running.some((kind) => kinds.includes(kind)),
      isDraft: () => !known.id && teamId === getCurrentTeamId(),
      run(kind, work) {
        running.push(kind)
        const result = tail
          .then(() => work(stored()))
          .finally(() => {
            running.shift()
            refresh(listKey, ...alsoStale)
          })
        // The caller hears of a failure; the next write runs all the same.
        tail = result.catch(() => {})
        return result
      },
      show(answer) {
        const { id } = answer
        if (!id) {
          // An update may return no record: the list brings its result.
          const before = stored()
          if (!before) throw new Error('provider creation returned no id')
          return before
        }
        const wasDraft = !known.id
        if (queues.delete(nameOf(teamId, known))) queues.set(nameOf(teamId, answer), queue)
        known = answer
        if (!ownsList()) return { ...answer, id }
        const isListed = list().some((each) => each.id === id)
        cache.setQueryData(
          [listKey],
          isListed ? list().map((each) => (each.id === id ? answer : each)) : [answer, ...list()],
        )
        if (wasDraft) queue.page?.onReplaced?.(writes, answer)
        // Also drops a read that began before this write.
        refresh(listKey)
        return { ...answer, id }
      },
      forget() {
        if (!ownsList()) return
        cache.setQueryData(
          [listKey],
          list().filter(({ id }) => id !== known.id),
        )
        queue.page?.onReplaced?.(writes, undefined)
      },
    }
    const queue: Queue<Entry> = {
      writes,
      isIdle: () => running.length === 0,
    }
    return queue
  }

  return (entry: Entry): ProviderWrites<Entry> => {
    const teamId = getCurrentTeamId()
    const queue = queues.get(nameOf(teamId, entry)) ?? createQueue(teamId, entry)
    queues.set(nameOf(teamId, entry), queue)
    queue.page = page
    return queue.writes
  }
}
