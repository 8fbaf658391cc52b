import { ref, type Ref } from 'vue'
import type { ChatBots } from './bots'
import type { SelectionWriter } from './selection-writer'
import type { ChatApi } from './limited-reads'
import type { FsChangeBeacon } from './runtime/fs-beacon'
import type { ChatRefreshCoordinator } from './sessions/list-refresh'
import { createGeneration } from '@/utils/generation'
import type { ChatRealtimeController } from './runtime/realtime'
import type { SessionActivity } from './sessions/session-activity'
import type { SessionList } from './sessions/session-list'
import type { WorkdirSessions } from './sessions/workdir-sessions'
import type { UserScopeGeneration } from './types'
import type { ChatViews } from './views/views'

export interface ChatBootstrapDeps {
  selection: SelectionWriter
  views: Pick<
    ChatViews,
    | 'prepareForInitialization'
    | 'clearHistoryView'
    | 'normalizeTarget'
    | 'firstSend'
    | 'releaseSessionRuntime'
  >
  sessions: Pick<
    SessionList,
    'replaceSessions' | 'sessionsCursor' | 'knownSessionSummary' | 'clearRememberedSessions'
  >
  workdirSessions: Pick<WorkdirSessions, 'reset'>
  listRefresh: Pick<ChatRefreshCoordinator, 'resetRefreshCoordinator'>
  activity: Pick<SessionActivity, 'ensureSessionSummary' | 'reset'>
  realtime: Pick<
    ChatRealtimeController,
    | 'stopStreams'
    | 'ensureWebSocket'
    | 'leaveWebSocket'
    | 'startSessionRuntime'
    | 'startBotSessionsActivityStream'
  >
  bots: Pick<ChatBots, 'ensureBot'>
  fsBeacon: Pick<FsChangeBeacon, 'clearFsForBotSwitch'>
  api: Pick<ChatApi, 'fetchSessions'>
  userScopeGeneration: UserScopeGeneration
  visibleSessionIds: (botId: string) => string[]
  /** Stops following the session that was shown before, unless it is still on screen or running. */
  releasePreviousSession: (botId: string, sessionId: string) => void
}

export interface ChatBootstrap {
  readonly loadingChats: Readonly<Ref<boolean>>
  /** The last try to list the bot's sessions failed, so an empty list doesn't mean that there are none. */
  readonly sessionsLoadFailed: Readonly<Ref<boolean>>
  initialize: () => Promise<void>
  /** Never fails: `bindBotIdInitializeWatch` retries until the bot's chat is loaded. */
  selectBot: (botId: string) => Promise<void>
  selectSession: (sessionId: string) => Promise<void>
  selectDraft: () => void
  reset: () => void
}

interface Run {
  done: Promise<void>
  /** The bot whose chat is being loaded, once it is known. */
  botId?: string
  mustRepeat: boolean
}

export function createChatBootstrap(deps: ChatBootstrapDeps): ChatBootstrap {
  const { views, sessions, activity, realtime, bots, userScopeGeneration } = deps
  const { currentBotId, sessionId, showSession, showNewChat } = deps.selection
  /** An answer for an overtaken selection is dropped. */
  const selections = createGeneration()
  const loadingChats = ref(false)
  const sessionsLoadFailed = ref(false)
  let running: Run | undefined

  const selectedBot = () => currentBotId.value ?? ''

  function initialize(): Promise<void> {
    if (running) {
      running.mustRepeat ||= running.botId !== undefined && running.botId !== selectedBot()
      return running.done
    }
    const run: Run = { done: Promise.resolve(), mustRepeat: false }
    running = run
    loadingChats.value = true
    run.done = bringUp(run)
    return run.done
  }

  async function bringUp(run: Run) {
    const isSameUser = userScopeGeneration.begin()
    try {
      quiesce()
      do {
        run.mustRepeat = false
        run.botId = undefined
        const botId = await bots.ensureBot()
        if (!isSameUser()) return
        if (!botId) {
          emptyList()
          return showEmptyChat()
        }
        run.botId = botId
        await bringUpBot(botId, () => {
          run.mustRepeat ||= selectedBot() !== botId
          return run.mustRepeat || !isSameUser()
        })
      } while (run.mustRepeat && isSameUser())
    } catch (failure) {
      if (running === run) sessionsLoadFailed.value = true
      throw failure
    } finally {
      if (running === run) endRun()
    }
  }

  function quiesce() {
    views.prepareForInitialization()
    deps.listRefresh.resetRefreshCoordinator()
    activity.reset()
    realtime.stopStreams()
    realtime.leaveWebSocket()
  }

  function showEmptyChat() {
    // Select it first, so that the draft's view is cleared: other panels may go on showing the session.
    showNewChat()
    // A first message that is being sent there stays on screen.
    if (!views.firstSend.entryFor(views.normalizeTarget())) views.clearHistoryView()
  }

  function emptyList() {
    sessionsLoadFailed.value = false
    sessions.replaceSessions([])
    sessions.sessionsCursor.value = null
  }

  /** Loads the bot's sessions and connects to them. `hasMovedOn`: the user has selected another bot or signed out. */
  async function bringUpBot(botId: string, hasMovedOn: () => boolean) {
    const page = await deps.api.fetchSessions(botId).catch((failure: unknown) => {
      if (!hasMovedOn()) throw failure
    })
    if (!page || hasMovedOn()) return
    sessionsLoadFailed.value = false
    sessions.replaceSessions(page.items)
    sessions.sessionsCursor.value = page.nextCursor
    realtime.startBotSessionsActivityStream(botId)

    const isKnown = await isSelectedSessionKnown(botId, hasMovedOn)
    if (hasMovedOn()) return
    if (!isKnown) showEmptyChat()

    // Keep a WebSocket that is open: a message that was sent meanwhile gets its answers over it.
    realtime.ensureWebSocket(botId)
    for (const id of new Set([sessionId.value, ...deps.visibleSessionIds(botId)])) {
      if (id) realtime.startSessionRuntime(botId, id)
    }
  }

  async function isSelectedSessionKnown(botId: string, hasMovedOn: () => boolean): Promise<boolean> {
    const selected = sessionId.value
    if (!selected) return false
    const summary = await activity.ensureSessionSummary(botId, selected)
    const isOvertaken = sessionId.value !== selected && !hasMovedOn()
    return isOvertaken ? isSelectedSessionKnown(botId, hasMovedOn) : summary !== undefined
  }

  async function selectBot(botId: string) {
    if (!botId || botId === selectedBot()) return
    selections.advance()
    deps.fsBeacon.clearFsForBotSwitch()
    activity.reset()
    emptyList()
    currentBotId.value = botId
    showNewChat()
    sessions.clearRememberedSessions()
    deps.workdirSessions.reset()
    // Now, and not once the former bot's list is there: a chat of the new bot may be open by then.
    if (running) quiesce()
    const done = initialize()
    // Before all lists: nothing can be sent in a chat until the socket has told whether a reply runs there.
    realtime.ensureWebSocket(botId)
    await done.catch(() => {})
  }

  async function selectSession(session: string) {
    if (!session) return
    const previous = sessionId.value ?? ''
    const isNewestSelection = selections.supersede()
    showSession(session)

    const botId = selectedBot()
    if (!botId) return
    if (session !== previous) {
      if (previous) deps.releasePreviousSession(botId, previous)
      realtime.startSessionRuntime(botId, session)
    }
    await activity.ensureSessionSummary(botId, session, isNewestSelection)
  }

  function endRun() {
    running = undefined
    loadingChats.value = false
  }

  return {
    loadingChats,
    sessionsLoadFailed,
    initialize,
    selectBot,
    selectSession,
    selectDraft() {
      selections.advance()
      if (currentBotId.value && sessionId.value)
        views.releaseSessionRuntime(currentBotId.value, sessionId.value)
      showEmptyChat()
    },
    reset() {
      endRun()
      sessionsLoadFailed.value = false
    },
  }
}
