import { computed, type ComputedRef, type Ref, ref } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { messageIdentityId } from '../../chat-list.normalize'
import type { TranscriptHistory } from './transcript-history'
import type { TurnList } from './turn-list'
import type { ChatMessage, LocatedMessages, ReportApiError, UITurn } from '../types'

/** The number of turns in a history page; a located window has as many on each side. */
export const PAGE_SIZE = 30
/** How many older pages one load reads at most when they bring nothing new. */
const MAX_OLDER_PAGES = 4

/** Read when a history fetch starts, and handed back once its page was applied. */
export type HistoryRefreshToken = number

export type FetchMessages = (
  botId: string,
  sessionId: string,
  options?: { limit?: number; beforeMessageId?: string; signal?: AbortSignal },
) => Promise<UITurn[]>

export type LocateMessage = (
  botId: string,
  sessionId: string,
  externalMessageId: string,
  before?: number,
  after?: number,
) => Promise<LocatedMessages>

export type RefreshAppliedHook = (
  newestTurnAt: string | undefined,
  token: HistoryRefreshToken | undefined,
) => void

/** Waits until live state has arrived, then calls the function that applies the page. */
export type CommitInitialHistory = (applyHistory: () => void) => Promise<void>

export interface TranscriptPagingDeps extends Pick<
  TranscriptHistory,
  'normalizeTurns' | 'replaceMessages' | 'mergeMessages'
> {
  list: TurnList
  botId: string
  sessionId: string
  fetchMessages: FetchMessages
  locateMessage: LocateMessage
  historyRefreshToken: () => HistoryRefreshToken
  /** Rises whenever the live run changes the transcript. */
  runRevision: () => number
  reportApiError: ReportApiError
}

/** Reads the session's history. Answers that come after the view was reset are dropped. */
export interface TranscriptPaging {
  /** The turns, or none while a masked first load runs. */
  readonly visibleMessages: ComputedRef<readonly ChatMessage[]>
  readonly loadingMessages: Readonly<Ref<boolean>>
  readonly loadingOlder: Readonly<Ref<boolean>>
  readonly hasMoreOlder: Readonly<Ref<boolean>>
  readonly hasLoadedOlder: Readonly<Ref<boolean>>
  setRefreshAppliedHook: (hook: RefreshAppliedHook) => void

  /** Reads the newest page. Calls that come together share one fetch; a failure reaches all of them. */
  refreshCurrentSession: (afterHistory?: () => void) => Promise<void>
  loadInitialMessages: (
    commitInitialHistory: CommitInitialHistory,
    options?: { mask?: boolean; onError?: (failure: unknown) => void },
  ) => Promise<void>
  /** Resolves to the number of turns that were added. */
  loadOlderMessages: () => Promise<number>
  locateMessageByExternalId: (externalMessageId: string) => Promise<string | undefined>
  findMessageIdByExternalId: (externalMessageId: string) => string | undefined
  /** The newest page as it is, without showing it. */
  fetchSessionWindow: () => Promise<UITurn[]>
  replaceHistoryView: (turns: readonly UITurn[]) => void
  clearHistoryView: (options?: { hasMoreOlder?: boolean }) => void
  prepareForInitialization: () => void
  resetUserScope: () => void
}

interface NewestPage {
  turns: UITurn[]
  /** Rises with each request. */
  request: number
  isCurrent: IsCurrent
  token: HistoryRefreshToken
}

interface Refresh {
  done: Promise<void>
  afterHistory: Set<() => void>
  /** The `runRevision` when the page was asked for. */
  runRevision: number
  isOvertaken: boolean
}

export function createTranscriptPaging(deps: TranscriptPagingDeps): TranscriptPaging {
  const { list, botId, sessionId } = deps
  const loadingMessages = ref(false)
  const loadingOlder = ref(false)
  const hasMoreOlder = ref(true)
  const hasLoadedOlder = ref(false)
  let refreshApplied: RefreshAppliedHook = () => {}

  const generation = createGeneration()
  const initialLoads = createGeneration()
  const olderLoads = createGeneration()
  let requests = 0
  let shownRequest = 0
  let refresh: Refresh | undefined

  const fetchSessionWindow = () => deps.fetchMessages(botId, sessionId, { limit: PAGE_SIZE })

  async function fetchNewestPage(): Promise<NewestPage> {
    const asked = { request: ++requests, isCurrent: generation.begin(), token: deps.historyRefreshToken() }
    return { ...asked, turns: await fetchSessionWindow() }
  }

  function showNewestPage(page: NewestPage) {
    // While a first load waits for the live run, a refresh may have shown a newer page.
    if (!page.isCurrent() || page.request < shownRequest) return
    shownRequest = page.request
    hasLoadedOlder.value = deps.replaceMessages(page.turns)
    if (!hasLoadedOlder.value) hasMoreOlder.value = true
    refreshApplied(list.turns.at(-1)?.timestamp, page.token)
  }

  async function refreshCurrentSession(afterHistory?: () => void): Promise<void> {
    if (!sessionId) return
    if (!refresh) {
      refresh = { done: Promise.resolve(), afterHistory: new Set(), runRevision: 0, isOvertaken: false }
      refresh.done = runRefresh(refresh)
    } else if (refresh.runRevision !== deps.runRevision()) refresh.isOvertaken = true
    if (afterHistory) refresh.afterHistory.add(afterHistory)
    await refresh.done
  }

  async function runRefresh(own: Refresh) {
    try {
      let page: NewestPage
      do {
        own.isOvertaken = false
        own.runRevision = deps.runRevision()
        page = await fetchNewestPage()
        if (!page.isCurrent()) return
        // Read again if the run had gone on at a later call: this page may lack the reply that is on screen by now.
      } while (own.isOvertaken)
      showNewestPage(page)
      for (const callback of own.afterHistory) callback()
    } finally {
      if (refresh === own) refresh = undefined
    }
  }

  async function loadInitialMessages(
    commitInitialHistory: CommitInitialHistory,
    { mask = true, onError }: { mask?: boolean; onError?: (failure: unknown) => void } = {},
  ) {
    if (!sessionId) return
    const isNewest = mask ? initialLoads.supersede() : undefined
    const isCurrent = generation.begin()
    if (mask) loadingMessages.value = true
    try {
      const page = await fetchNewestPage()
      if (page.isCurrent()) await commitInitialHistory(() => showNewestPage(page))
    } catch (failure) {
      if (isCurrent()) onError?.(failure)
      throw failure
    } finally {
      if (isNewest?.()) loadingMessages.value = false
    }
  }

  function oldestStoredId() {
    const oldest = list.turns.find(({ settled }) => settled)
    return oldest && messageIdentityId(oldest)
  }

  async function loadOlderMessages(): Promise<number> {
    const cursor = oldestStoredId()
    if (!cursor || !sessionId || loadingOlder.value || !hasMoreOlder.value) return 0
    const isNewest = olderLoads.supersede()
    const isCurrent = generation.begin()
    loadingOlder.value = true
    try {
      const older = await fetchOlderTurns(cursor, isCurrent)
      // A message that was located meanwhile is older than these.
      if (!isCurrent() || oldestStoredId() !== cursor) return 0
      if (older.length === 0) hasMoreOlder.value = false
      else {
        list.show([...older, ...list.turns])
        hasLoadedOlder.value = true
      }
      return older.length
    } catch (failure) {
      if (isCurrent()) {
        deps.reportApiError(failure, renderI18nMessage('chat.loadOlderFailed'))
      }
      return 0
    } finally {
      if (isNewest()) loadingOlder.value = false
    }
  }

  /** The next older turns that are not on screen yet; none at the beginning of the history. */
  async function fetchOlderTurns(cursor: string, isCurrent: IsCurrent): Promise<ChatMessage[]> {
    let beforeMessageId = cursor
    for (let pages = 0; pages < MAX_OLDER_PAGES; pages++) {
      const options = { limit: PAGE_SIZE, beforeMessageId }
      const turns = await deps.fetchMessages(botId, sessionId, options)
      if (!isCurrent()) return []
      const shownIds = new Set(list.turns.flatMap((turn) => [turn.id, messageIdentityId(turn)]))
      const page = deps.normalizeTurns(turns)
      const older = page.filter(({ id }) => !shownIds.has(id))
      if (older.length > 0) return older
      const next = page[0]?.id
      if (!next || next === beforeMessageId) return []
      beforeMessageId = next
    }
    return []
  }

  function findMessageIdByExternalId(externalMessageId: string) {
    if (!externalMessageId) return undefined
    return list.turns.find((turn) => turn.role !== 'system' && turn.externalMessageId === externalMessageId)
      ?.id
  }

  async function locateMessageByExternalId(externalMessageId: string) {
    const shown = findMessageIdByExternalId(externalMessageId)
    if (shown || !externalMessageId || !sessionId) return shown
    const isCurrent = generation.begin()
    try {
      const found = await deps.locateMessage(botId, sessionId, externalMessageId, PAGE_SIZE, PAGE_SIZE)
      if (!isCurrent() || found.items.length === 0) return undefined
      deps.mergeMessages(found.items)
      hasMoreOlder.value = true
      hasLoadedOlder.value = true
      const target = found.target_id?.trim()
      if (!target) return undefined
      return list.turns.find((turn) => messageIdentityId(turn) === target)?.id ?? target
    } catch (failure) {
      if (isCurrent()) {
        deps.reportApiError(failure, renderI18nMessage('chat.locateMessageFailed'))
      }
      return undefined
    }
  }

  /** Resets the paging. Answers that are still on their way are dropped. */
  function startOver() {
    generation.advance()
    olderLoads.advance()
    refresh = undefined
    hasLoadedOlder.value = false
    loadingOlder.value = false
  }

  function prepareForInitialization() {
    startOver()
    initialLoads.advance()
    loadingMessages.value = false
  }

  function clearHistoryView(options: { hasMoreOlder?: boolean } = {}) {
    prepareForInitialization()
    list.show([])
    hasMoreOlder.value = options.hasMoreOlder === true
  }

  return {
    visibleMessages: computed(() => (loadingMessages.value ? [] : list.turns)),
    loadingMessages,
    loadingOlder,
    hasMoreOlder,
    hasLoadedOlder,
    setRefreshAppliedHook(hook) {
      refreshApplied = hook
    },
    refreshCurrentSession,
    loadInitialMessages,
    loadOlderMessages,
    locateMessageByExternalId,
    findMessageIdByExternalId,
    fetchSessionWindow,
    replaceHistoryView(turns) {
      startOver()
      deps.replaceMessages(turns, { preserveLive: false })
      hasMoreOlder.value = true
    },
    clearHistoryView,
    prepareForInitialization,
    resetUserScope: () => clearHistoryView({ hasMoreOlder: true }),
  }
}
