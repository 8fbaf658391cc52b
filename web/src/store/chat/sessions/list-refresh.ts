import type { ChatApi } from '../limited-reads'
import type { SessionList } from './session-list'
import type { ChatSelection, SessionsPage, SessionSummary } from '../types'

export interface SessionListSnapshotDeps extends Pick<
  SessionList,
  'sessions' | 'replaceSessions' | 'sessionsCursor'
> {}

/** The server pages by the last change, newest first. The list here may hold recent changes in another order. */
const inServerOrder = (sessions: readonly SessionSummary[]) =>
  sessions.toSorted(({ updated_at: a = '' }, { updated_at: b = '' }) => (a === b ? 0 : a < b ? 1 : -1))

/**
 * Makes a first page the head of the list. Older pages that join on to it stay, with their cursor: dropping them
 * would throw the reader of a long list back to its top whenever a session is made.
 */
export function createSessionListSnapshot({
  sessions,
  replaceSessions,
  sessionsCursor,
}: SessionListSnapshotDeps) {
  function loadedAfter({ items, nextCursor }: SessionsPage) {
    const last = items.at(-1)
    const loaded = inServerOrder(sessions.value)
    const end = loaded.findIndex(({ id, updated_at }) => id === last?.id && updated_at === last.updated_at)
    if (nextCursor === null || end < 0) return []
    const onPage = new Set(items.map(({ id }) => id))
    return loaded.slice(end + 1).filter(({ id }) => !onPage.has(id))
  }

  return (page: SessionsPage) => {
    const older = loadedAfter(page)
    replaceSessions([...page.items, ...older])
    if (older.length === 0) sessionsCursor.value = page.nextCursor
  }
}

export interface ChatRefreshCoordinatorDeps {
  selection: Readonly<Pick<ChatSelection, 'currentBotId'>>
  sessions: Pick<SessionList, 'currentSessionListRevision'>
  api: Pick<ChatApi, 'fetchSessions'>
  applySessionsSnapshot: (page: SessionsPage) => void
}

export interface ChatRefreshCoordinator {
  /** Reloads the first page. Calls that come meanwhile share one more reload. Never fails. */
  refreshSessionsList: (botId: string) => Promise<void>
  resetRefreshCoordinator: () => void
}

interface Refresh {
  done: Promise<void>
  /** Another reload was asked for meanwhile. */
  isDirty: boolean
}

export function createChatRefreshCoordinator(deps: ChatRefreshCoordinatorDeps): ChatRefreshCoordinator {
  const { api, applySessionsSnapshot } = deps
  const { currentBotId } = deps.selection
  const { currentSessionListRevision } = deps.sessions
  const refreshes = new Map<string, Refresh>()

  async function readFirstPage(botId: string, own: Refresh) {
    const revision = currentSessionListRevision()
    const page = await api.fetchSessions(botId)
    if (refreshes.get(botId) !== own || currentBotId.value !== botId) return
    // A change that was made here while the page was loading is newer than the page.
    own.isDirty ||= revision !== currentSessionListRevision()
    if (!own.isDirty) applySessionsSnapshot(page)
  }

  async function refresh(botId: string, own: Refresh) {
    do {
      own.isDirty = false
      // Those who asked meanwhile are answered all the same: after sleep, the first call is often lost.
      await readFirstPage(botId, own).catch((failure: unknown) =>
        console.error('Failed to refresh sessions:', failure),
      )
    } while (own.isDirty && refreshes.get(botId) === own)
    if (refreshes.get(botId) === own) refreshes.delete(botId)
  }

  return {
    async refreshSessionsList(botId) {
      if (!botId) return
      const running = refreshes.get(botId)
      if (running) {
        running.isDirty = true
        return running.done
      }
      const own: Refresh = { done: Promise.resolve(), isDirty: false }
      refreshes.set(botId, own)
      own.done = refresh(botId, own)
      await own.done
    },
    resetRefreshCoordinator: () => refreshes.clear(),
  }
}
