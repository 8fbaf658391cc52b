import { ref, type Ref } from 'vue'
import type { ChatBots } from './bots'
import type { ExternalAgentController } from './external-agent-controller'
import type { SelectionWriter } from './selection-writer'
import type { ChatApi } from './limited-reads'
import type { FsChangeBeacon } from './runtime/fs-beacon'
import type { ChatRefreshCoordinator } from './sessions/list-refresh'
import { trimmedText } from '@/utils/records'
import type { ChatRealtimeController } from './runtime/realtime'
import type { SessionActivity } from './sessions/session-activity'
import type { SessionList } from './sessions/session-list'
import type { WorkdirSessions } from './sessions/workdir-sessions'
import type { SelectSessionRequests, UserScopeGeneration } from './types'
import type { ChatViews } from './views/views'

export interface ChatBootstrapDeps {
  selection: SelectionWriter
  selectRequests: SelectSessionRequests
  views: Pick<ChatViews, 'prepareForInitialization' | 'clearHistoryView' | 'markHistoryEmpty'>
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
    | 'stopWebSocket'
    | 'startSessionRuntime'
    | 'startBotSessionsActivityStream'
  >
  bots: Pick<ChatBots, 'ensureBot'>
  fsBeacon: Pick<FsChangeBeacon, 'clearFsForBotSwitch'>
  staging: Pick<
    ExternalAgentController['staging'],
    'pendingExternalAgentSessionInput' | 'clearPendingExternalAgentSession'
  >
  orchestration: Pick<ExternalAgentController['orchestration'], 'resetToEmptyComposer'>
  defaults: Pick<ExternalAgentController['defaults'], 'defaultRuntimeIsExternalAgent' | 'stageFromSettings'>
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
  selectSession: (sessionId: string, options?: { explicitSelection?: boolean }) => Promise<void>
  selectDraft: (options?: { explicitSelection?: boolean }) => void
  createNewSession: (options?: { explicitSelection?: boolean }) => Promise<void>
  reset: () => void
}

interface Run {
  done: Promise<void>
  /** The bot whose chat is being loaded, once it is known. */
  botId?: string
  mustRepeat: boolean
}

export function createChatBootstrap(deps: ChatBootstrapDeps): ChatBootstrap {
  const { selectRequests, views, sessions, activity, realtime, bots, staging, defaults } = deps
  const { userScopeGeneration } = deps
  const { currentBotId, sessionId, explicitSelection, showSession, showNewChat } = deps.selection
  const loadingChats = ref(false)
  const sessionsLoadFailed = ref(false)
  let running: Run | undefined

  const selectedBot = () => trimmedText(currentBotId.value)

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
      do {
        run.mustRepeat = false
        run.botId = undefined
        quiesce()
        const botId = await bots.ensureBot()
        if (!isSameUser()) return
        if (!botId) return showNoBot()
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
    realtime.stopWebSocket()
  }

  function showNoBot() {
    emptyList()
    showNewChat()
    staging.clearPendingExternalAgentSession()
    views.clearHistoryView()
  }

  function emptyList() {
    sessionsLoadFailed.value = false
    sessions.replaceSessions([])
    sessions.sessionsCursor.value = null
  }

  /** Loads the bot's sessions and connects to them. `hasMovedOn`: the user has selected another bot or signed out. */
  async function bringUpBot(botId: string, hasMovedOn: () => boolean) {
    const answers = Promise.all([
      deps.api.fetchSessions(botId),
      defaults.defaultRuntimeIsExternalAgent(botId),
    ])
    const answer = await answers.catch((failure: unknown) => {
      if (!hasMovedOn()) throw failure
    })
    if (!answer || hasMovedOn()) return
    const [page, prefersExternalAgent] = answer
    sessionsLoadFailed.value = false
    const listed = sessions.replaceSessions(page.items)
    sessions.sessionsCursor.value = page.nextCursor
    realtime.startBotSessionsActivityStream(botId)

    const isRestored = await isChosenSessionKnown(botId, hasMovedOn)
    if (hasMovedOn()) return
    await settleFocusedView(isRestored, listed.length > 0, prefersExternalAgent)
    if (hasMovedOn()) return

    // Keep a WebSocket that is open: a message that was sent meanwhile gets its answers over it.
    realtime.ensureWebSocket(botId)
    for (const id of new Set([trimmedText(sessionId.value), ...deps.visibleSessionIds(botId)])) {
      if (id) realtime.startSessionRuntime(botId, id)
    }
  }

  async function isChosenSessionKnown(botId: string, hasMovedOn: () => boolean): Promise<boolean> {
    const chosen = sessionId.value
    if (!chosen || !explicitSelection.value) return false
    const summary = await activity.ensureSessionSummary(botId, chosen)
    const isOvertaken = sessionId.value !== chosen && !hasMovedOn()
    return isOvertaken ? isChosenSessionKnown(botId, hasMovedOn) : summary !== undefined
  }

  async function settleFocusedView(isRestored: boolean, hasSessions: boolean, prefersExternalAgent: boolean) {
    const isDraft = !sessionId.value
    if (isDraft && staging.pendingExternalAgentSessionInput.value) return views.markHistoryEmpty()
    if (isDraft && explicitSelection.value) return views.clearHistoryView()
    if (prefersExternalAgent && !explicitSelection.value) {
      showNewChat()
      return defaults.stageFromSettings(selectRequests.currentSelectSessionRequest())
    }
    const isKnown = isRestored || (hasSessions && sessions.knownSessionSummary(sessionId.value))
    if (isKnown && sessionId.value) return showSession(sessionId.value)
    showNewChat()
    views.clearHistoryView()
  }

  async function selectBot(id: string) {
    const botId = id.trim()
    if (!botId || botId === selectedBot()) return
    selectRequests.bumpSelectSessionRequest()
    staging.clearPendingExternalAgentSession()
    deps.fsBeacon.clearFsForBotSwitch()
    activity.reset()
    emptyList()
    currentBotId.value = botId
    showNewChat()
    sessions.clearRememberedSessions()
    deps.workdirSessions.reset()
    await initialize().catch(() => {})
  }

  async function selectSession(id: string, options: { explicitSelection?: boolean } = {}) {
    const session = id.trim()
    if (!session) return
    const previous = trimmedText(sessionId.value)
    const isNewestSelection = selectRequests.bumpSelectSessionRequest()
    staging.clearPendingExternalAgentSession()
    showSession(session, options.explicitSelection !== false || undefined)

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
    selectDraft(options = {}) {
      const isExplicit = options.explicitSelection === true
      deps.orchestration.resetToEmptyComposer({
        clearPendingExternalAgent: false,
        explicitSelection: isExplicit,
        draftIntent: true,
      })
      if (!isExplicit) void defaults.stageFromSettings(selectRequests.currentSelectSessionRequest())
    },
    async createNewSession(options = {}) {
      if (!(await bots.ensureBot())) return
      deps.orchestration.resetToEmptyComposer({
        explicitSelection: options.explicitSelection === true,
        draftIntent: true,
      })
    },
    reset() {
      endRun()
      sessionsLoadFailed.value = false
    },
  }
}
