/*
 * Keeps the session ids and paging state of each folder, and builds sorted lists from them on
 * demand. Summaries live in the session list: `loadPage` hands them over and stores ids only, and
 * `workdirSessionsFor` looks them up again. First and further pages both go through `loadPage`,
 * which checks after its wait that the folders, user and bot are still the ones it began with.
 */
import { shallowRef } from 'vue'
import { apiErrorCorrelation, type CorrelationIds, hasApiErrorCorrelation } from '@/lib/api-error'
import { sortByRecency } from '../../chat-list.utils'
import { createGeneration } from '@/utils/generation'
import type { ChatApi } from '../limited-reads'
import type { SessionList } from './session-list'
import type { ChatSelection, SessionSummary, UserScopeGeneration } from '../types'

export interface WorkdirSessionsDeps {
  selection: Readonly<Pick<ChatSelection, 'currentBotId'>>
  sessions: Pick<SessionList, 'sessions' | 'rememberSession' | 'knownSessionSummary'>
  api: Pick<ChatApi, 'fetchSessions'>
  userScopeGeneration: UserScopeGeneration
}

export interface WorkdirSessionsState {
  loading: boolean
  hasMore: boolean
  loaded: boolean
  /**
   * Null before the first page as well as after the last one; `loaded` tells the two apart.
   */
  cursor: string | null
  error: boolean
  errorDetails?: CorrelationIds
}

/** The sessions of each working folder, paged on their own. */
export interface WorkdirSessions {
  workdirSessionsFor: (workdirId: string) => readonly SessionSummary[]
  workdirSessionsState: (workdirId: string) => WorkdirSessionsState
  ensureWorkdirSessions: (workdirId: string) => Promise<void>
  loadMoreWorkdirSessions: (workdirId: string) => Promise<void>
  /** Reads the first page of each known folder anew. */
  reload: () => void
  reset: () => void
}

/**
 * `hasMore` is worked out from the cursor when asked for, so the two can't disagree.
 */
interface Folder extends Omit<WorkdirSessionsState, 'hasMore'> {
  sessionIds: readonly string[]
}

const EMPTY_STATE: Folder = { sessionIds: [], loading: false, loaded: false, cursor: null, error: false }

export function createWorkdirSessions(deps: WorkdirSessionsDeps): WorkdirSessions {
  const { api, userScopeGeneration } = deps
  const { currentBotId } = deps.selection
  const { sessions, rememberSession, knownSessionSummary } = deps.sessions
  const folders = shallowRef<ReadonlyMap<string, Folder>>(new Map())
  const folderLists = createGeneration()

  const folderOf = (workdirId: string) => folders.value.get(workdirId) ?? EMPTY_STATE

  function patchFolder(workdirId: string, fields: Partial<Folder>) {
    // A `shallowRef` notices a new value only, so the map is copied; a change in place would not
    // reach its readers.
    folders.value = new Map(folders.value).set(workdirId, { ...folderOf(workdirId), ...fields })
  }

  function workdirSessionsFor(workdirId: string) {
    if (!workdirId) return []
    // An id whose summary is not found is skipped, which is how a deleted session drops out
    // although its id stays here.
    const paged = folderOf(workdirId)
      .sessionIds.map(knownSessionSummary)
      .filter((session) => session !== undefined)
    // A session that was created here, or moved into the folder, is listed before the folder is read again.
    const listed = sessions.value.filter((session) => session.workdir_id === workdirId)
    // The later entry wins for a repeated id: paged a and b with a listed b give a and the listed
    // b.
    return sortByRecency([...new Map([...paged, ...listed].map((session) => [session.id, session])).values()])
  }

  function workdirSessionsState(workdirId: string): WorkdirSessionsState {
    const { sessionIds: _ids, ...state } = folderOf(workdirId)
    return { ...state, hasMore: state.cursor !== null }
  }

  async function loadPage(id: string, next: 'first' | 'more') {
    const botId = currentBotId.value
    const { loading, loaded, cursor } = folderOf(id)
    // A first page is read once, a further one only with a cursor. A failed first read leaves
    // `loaded` false, so it can be asked for again.
    if (!botId || !id || loading || (next === 'first' ? loaded : !cursor)) return

    const isCurrent = folderLists.begin()
    const isSameUser = userScopeGeneration.begin()
    patchFolder(id, { loading: true, error: false, errorDetails: undefined })
    try {
      const page = await api.fetchSessions(botId, { workdirId: id, cursor: next === 'more' ? cursor : null })
      const isLate = !isSameUser() || botId !== currentBotId.value
      // After a switch of bot or user the page is dropped, but `finally` still clears the loading
      // flag. After a reset nothing is written, as the folder may already be read anew.
      if (!isCurrent() || isLate) return
      // Summaries go in before the ids, or a reader could meet ids that it can't look up yet.
      page.items.forEach(rememberSession)
      const before = next === 'more' ? folderOf(id).sessionIds : []
      // Pages may overlap when sessions move between reads: a, b followed by b, c is kept as a, b,
      // c.
      const sessionIds = [...new Set([...before, ...page.items.map((session) => session.id)])]
      patchFolder(id, { sessionIds, cursor: page.nextCursor, loaded: true })
    } catch (error) {
      console.error('Failed to load workdir sessions:', error)
      if (!isCurrent()) return
      patchFolder(id, {
        error: true,
        errorDetails: hasApiErrorCorrelation(error) ? apiErrorCorrelation(error) : undefined,
      })
    } finally {
      if (isCurrent()) patchFolder(id, { loading: false })
    }
  }

  function reset() {
    // Without this, a read under way would write its page back into the emptied map.
    folderLists.advance()
    folders.value = new Map()
  }

  return {
    workdirSessionsFor,
    workdirSessionsState,
    ensureWorkdirSessions: (workdirId) => loadPage(workdirId, 'first'),
    loadMoreWorkdirSessions: (workdirId) => loadPage(workdirId, 'more'),
    reload() {
      // The ids are taken first because the reset empties the map. It also drops the `loaded` and
      // `loading` flags, which would otherwise turn the new reads away.
      const known = [...folders.value.keys()]
      reset()
      for (const id of known) void loadPage(id, 'first')
    },
    reset,
  }
}
