import { ref, type Ref } from 'vue'
import type { IsCurrent } from '@/utils/generation'
import type { ExternalAgentController } from './external-agent-controller'
import type { FrontChat } from './front-chat'
import type { ChatRefreshCoordinator } from './sessions/list-refresh'
import { trimmedText } from '@/utils/records'
import type { ChatRealtimeController } from './runtime/realtime'
import type { SessionActivity } from './sessions/session-activity'
import type { SessionList } from './sessions/session-list'
import type {
  FetchSessionsOptions,
  SelectSessionRequests,
  SessionsPage,
  UserScopeGeneration,
  ExternalAgentInput,
} from './types'
import type { ChatViews } from './views/views'

export interface ChatBootstrapDeps
  extends
    FrontChat,
    SelectSessionRequests,
    Pick<ChatViews, 'prepareForInitialization' | 'clearHistoryView' | 'markHistoryEmpty'>,
    Pick<ChatRefreshCoordinator, 'resetRefreshCoordinator'>,
    Pick<
      ChatRealtimeController,
      | 'stopStreams'
      | 'startWebSocket'
      | 'stopWebSocket'
      | 'startSessionRuntime'
      | 'startBotSessionsActivityStream'
    >,
    Pick<SessionList, 'replaceSessions' | 'sessionsCursor' | 'knownSessionSummary'>,
    Pick<SessionActivity, 'ensureSessionSummary'> {
  userScopeGeneration: UserScopeGeneration
  resetSessionActivity: SessionActivity['reset']
  ensureBot: () => Promise<string | null>
  fetchSessions: (botId: string, options?: FetchSessionsOptions) => Promise<SessionsPage>
  visibleSessionIds: (botId: string) => string[]
  /** Lets go of the session that was shown before, unless it is still on screen or running. */
  releasePreviousSession: (botId: string, sessionId: string) => void
  clearFsForBotSwitch: () => void
  /** Also forgets the sessions of the working folders. */
  clearRememberedSessions: () => void
  pendingExternalAgentSessionInput: Readonly<Ref<ExternalAgentInput | null>>
  clearPendingExternalAgentSession: () => void
  defaultRuntimeIsExternalAgent: (botId: string) => Promise<boolean>
  resetToEmptyComposer: ExternalAgentController['orchestration']['resetToEmptyComposer']
  stageFromSettings: (isNewestSelection: IsCurrent) => Promise<void>
}

export interface ChatBootstrap {
  readonly loadingChats: Readonly<Ref<boolean>>
  /** The last try to list the bot's sessions failed: an empty list says nothing. */
  readonly sessionsLoadFailed: Readonly<Ref<boolean>>
  initialize: () => Promise<void>
  selectBot: (botId: string) => Promise<void>
  selectSession: (sessionId: string, options?: { explicitSelection?: boolean }) => Promise<void>
  selectDraft: (options?: { explicitSelection?: boolean }) => void
  createNewSession: (options?: { explicitSelection?: boolean }) => Promise<void>
  reset: () => void
}

interface Run {
  done: Promise<void>
  /** The bot that is being brought up, once it is settled. */
  botId?: string
  mustRepeat: boolean
}

export function createChatBootstrap(deps: ChatBootstrapDeps): ChatBootstrap {
  const { currentBotId, sessionId, explicitSelection, showSession, showNewChat, userScopeGeneration } = deps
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
        const botId = await deps.ensureBot()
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
    deps.prepareForInitialization()
    deps.resetRefreshCoordinator()
    deps.resetSessionActivity()
    deps.stopStreams()
    deps.stopWebSocket()
  }

  function showNoBot() {
    emptyList()
    showNewChat()
    deps.clearPendingExternalAgentSession()
    deps.clearHistoryView()
  }

  function emptyList() {
    sessionsLoadFailed.value = false
    deps.replaceSessions([])
    deps.sessionsCursor.value = null
  }

  /** `hasMovedOn`: the person is with another bot by now, or gone. */
  async function bringUpBot(botId: string, hasMovedOn: () => boolean) {
    const answers = Promise.all([deps.fetchSessions(botId), deps.defaultRuntimeIsExternalAgent(botId)])
    const answer = await answers.catch((failure: unknown) => {
      if (!hasMovedOn()) throw failure
    })
    if (!answer || hasMovedOn()) return
    const [page, prefersExternalAgent] = answer
    sessionsLoadFailed.value = false
    const listed = deps.replaceSessions(page.items)
    deps.sessionsCursor.value = page.nextCursor
    deps.startBotSessionsActivityStream(botId)

    const isRestored = await isChosenSessionKnown(botId, hasMovedOn)
    if (hasMovedOn()) return
    await settleFocusedView(isRestored, listed.length > 0, prefersExternalAgent)
    if (hasMovedOn()) return

    deps.startWebSocket(botId)
    for (const id of new Set([trimmedText(sessionId.value), ...deps.visibleSessionIds(botId)])) {
      if (id) deps.startSessionRuntime(botId, id)
    }
  }

  async function isChosenSessionKnown(botId: string, hasMovedOn: () => boolean): Promise<boolean> {
    const chosen = sessionId.value
    if (!chosen || !explicitSelection.value) return false
    const summary = await deps.ensureSessionSummary(botId, chosen)
    const isOvertaken = sessionId.value !== chosen && !hasMovedOn()
    return isOvertaken ? isChosenSessionKnown(botId, hasMovedOn) : summary !== undefined
  }

  async function settleFocusedView(isRestored: boolean, hasSessions: boolean, prefersExternalAgent: boolean) {
    const isDraft = !sessionId.value
    if (isDraft && deps.pendingExternalAgentSessionInput.value) return deps.markHistoryEmpty()
    if (isDraft && explicitSelection.value) return deps.clearHistoryView()
    if (prefersExternalAgent && !explicitSelection.value) {
      showNewChat()
      return deps.stageFromSettings(deps.currentSelectSessionRequest())
    }
    const isKnown = isRestored || (hasSessions && deps.knownSessionSummary(sessionId.value))
    if (isKnown && sessionId.value) return showSession(sessionId.value)
    showNewChat()
    deps.clearHistoryView()
  }

  async function selectBot(id: string) {
    const botId = id.trim()
    if (!botId || botId === selectedBot()) return
    deps.bumpSelectSessionRequest()
    deps.clearPendingExternalAgentSession()
    deps.clearFsForBotSwitch()
    deps.resetSessionActivity()
    emptyList()
    currentBotId.value = botId
    showNewChat()
    deps.clearRememberedSessions()
    await initialize()
  }

  async function selectSession(id: string, options: { explicitSelection?: boolean } = {}) {
    const session = id.trim()
    if (!session) return
    const previous = trimmedText(sessionId.value)
    const isNewestSelection = deps.bumpSelectSessionRequest()
    deps.clearPendingExternalAgentSession()
    showSession(session, options.explicitSelection !== false || undefined)

    const botId = selectedBot()
    if (!botId) return
    if (session !== previous) {
      if (previous) deps.releasePreviousSession(botId, previous)
      deps.startSessionRuntime(botId, session)
    }
    await deps.ensureSessionSummary(botId, session, isNewestSelection)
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
      deps.resetToEmptyComposer({
        clearPendingExternalAgent: false,
        explicitSelection: isExplicit,
        draftIntent: true,
      })
      if (!isExplicit) void deps.stageFromSettings(deps.currentSelectSessionRequest())
    },
    async createNewSession(options = {}) {
      if (!(await deps.ensureBot())) return
      deps.resetToEmptyComposer({ explicitSelection: options.explicitSelection === true, draftIntent: true })
    },
    reset() {
      endRun()
      sessionsLoadFailed.value = false
    },
  }
}
