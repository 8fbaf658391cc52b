/**
 * Assembles the chat store from its parts, which get each other passed in here. Where two parts need each other, one
 * gets functions that look the other up at each call.
 */
import { onScopeDispose, watch } from 'vue'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import type { AuthSessionCleared } from '@/lib/auth-session'
import { createGeneration } from '@/utils/generation'
import { createBackgroundTaskTracker } from './runtime/background-tasks'
import { createChatBootstrap } from './bootstrap'
import { createChatBots } from './bots'
import { createCommandEventRegistry } from './send/command-events'
import { createChatCommands } from './send/commands'
import { createExternalAgentController } from './external-agent-controller'
import { createSelectionWriter } from './selection-writer'
import { createFsChangeBeacon } from './runtime/fs-beacon'
import { createInvocationId } from './ids'
import { bindBotIdInitializeWatch, createInitializeRecovery } from './initialize-recovery'
import { createChatRefreshCoordinator, createSessionListSnapshot } from './sessions/list-refresh'
import { type ChatApi, withLimitedReads } from './limited-reads'
import * as texts from './messages'
import type { ChatRealtimeTransport } from './runtime/realtime'
import { createChatRuntimeLayer } from './runtime/runtime-layer'
import { createChatSend } from './send/send'
import { StopError } from './send/send-failures'
import { createHistoryReload } from './sessions/history-reload'
import { createSessionActions } from './sessions/session-actions'
import { createSessionActivity } from './sessions/session-activity'
import { createSessionList } from './sessions/session-list'
import { createUnsentInputs, type InputDevice } from './send/unsent-inputs'
import { createChatTargets } from './views/chat-targets'
import { createTranscriptRouting } from './transcript/transcript-routing'
import type { ReportApiError, StoredSelection, UnreadSessions } from './types'
import { createChatViews } from './views/views'
import { createWorkdirSessions } from './sessions/workdir-sessions'

/** What the chat needs from the rest of the page, the server and the device. */
export interface ChatSurroundings {
  selection: StoredSelection
  /**
   * Goes through withLimitedReads first, and the parts get that wrapped form, not this object.
   */
  api: ChatApi
  transport: ChatRealtimeTransport
  device: InputDevice
  unread: UnreadSessions
  workdirs: {
    /**
     * The flag tells which kind of session the folder is for: the draft of an external agent asks
     * with true, an ordinary send with false. An empty id counts as no folder.
     */
    sessionWorkdirIdFor: (botId: string, options: { externalAgent: boolean }) => string
    workingWorkdirFor: (botId: string) => { path?: string } | undefined
  }
  onAuthSessionCleared: (callback: (detail: AuthSessionCleared) => void) => () => void
  showError: (message: string, failure: unknown) => void
  reportApiError: ReportApiError
}

export interface ResetOptions {
  /**
   * Also sets the current bot to null. Without it the bot stays selected, while its open session
   * is left for a new chat either way.
   */
  clearSelection?: boolean
  /** Only a sign-out stops the bots. They work on while one looks at another team, or has to sign in again. */
  stopRuns?: boolean
}

/**
 * Builds the parts in the order in which they need each other. It has to run inside an active Vue
 * effect scope, such as the setup of a store, because the watch and the clean-up attach to that
 * scope. A function given to a part may name a const from further down, but must not be called
 * before that const's line has run: reading it earlier throws a ReferenceError.
 */
export function createChat(surroundings: ChatSurroundings) {
  const { transport, unread, workdirs, reportApiError } = surroundings
  const selection = createSelectionWriter(surroundings.selection)
  const api = withLimitedReads(surroundings.api)
  const { currentBotId, sessionId } = selection
  // One counter shared by the parts below. resetUserScopedState advances it, so a part that kept
  // the earlier state can tell that its answer belongs to a scope that is gone.
  const userScopeGeneration = createGeneration()

  const fsBeacon = createFsChangeBeacon(selection)
  const tasks = createBackgroundTaskTracker()
  // Made without the realtime functions, because the runtime layer is itself built from the views.
  // views.configure hands them in later.
  const views = createChatViews({
    currentBotId,
    sessionId,
    showSession: selection.showSession,
    rememberBackgroundTask: tasks.rememberBackgroundTask,
    applyPendingBackgroundEventsToTool: tasks.applyPendingBackgroundEventsToTool,
    bumpFsChangedAtIfFsMutation: fsBeacon.bumpFsChangedAtIfFsMutation,
    fetchMessages: api.fetchMessagesUI,
    locateMessage: api.locateMessageUI,
    reportApiError,
  })
  const { chatViews, assistantStreams, firstSend } = views
  const routing = createTranscriptRouting(views)
  const sessions = createSessionList({ currentBotId, sessionId, messages: views.messages })
  // Runs when the known sessions change and not at once, since the watch is not immediate: titles
  // get to the unread part with the first change after this line.
  watch(sessions.knownSessions, unread.takeTitles)
  const workdirSessions = createWorkdirSessions({ selection, sessions, api, userScopeGeneration })
  const listRefresh = createChatRefreshCoordinator({
    selection,
    sessions,
    api,
    applySessionsSnapshot: createSessionListSnapshot(sessions),
  })
  const activity = createSessionActivity({
    selection,
    sessions,
    listRefresh,
    chatViews,
    views,
    api,
    userScopeGeneration,
    leaveDeletedSession,
    async refreshSessionMessages(botId, id) {
      if (chatViews.getSession(botId, id)) await views.refreshCurrentSession(botId, id)
    },
    reconcileOnVisible: true,
    reportApiError,
  })
  const bots = createChatBots({
    selection,
    api,
    userScopeGeneration,
    // bootstrap is declared further down, since it needs these bots. The arrow reads it at the
    // call; passing bootstrap.selectBot itself would throw while the chat is being built.
    selectBot: (botId) => bootstrap.selectBot(botId),
    // Drops the views that have a session one by one, so that their sends are ended and their
    // unsent inputs released. Views of a new chat have no session id and are left to resetBot.
    forgetChats(botId) {
      for (const view of chatViews.entries()) {
        if (view.botId === botId && view.sessionId) dropSessionView(botId, view.sessionId)
      }
      chatViews.resetBot(botId)
    },
  })
  const unsentInputs = createUnsentInputs({
    device: surroundings.device,
    // Tells whether the composer that an input came from is still attached to a view of the same
    // chat. A new chat has no session id in its view and the empty text in the input, hence the
    // ??. For example, a view of bot a without a session and with panel p1 gives the scope a:p1,
    // which matches an input with session '' and composerScope a:p1.
    isWriterOpen: (input) =>
      chatViews
        .entries()
        .filter((view) => view.botId === input.botId && (view.sessionId ?? '') === input.sessionId)
        .some((view) =>
          [...view.attachedPanelIds].some((id) => `${view.botId}:${id}` === input.composerScope),
        ),
    // A message that went out may have reached the server and started a run, so its outcome is
    // reported as unknown. Calling it failed would invite the user to send it twice.
    unansweredMessage: (wasTransmitted) =>
      wasTransmitted ? texts.sendOutcomeUnknownMessage() : texts.sendFailedMessage(),
  })
  const commandEvents = createCommandEventRegistry(selection)

  // Takes functions of the views, the routing and the unsent inputs, so it comes after them.
  // leaveDeletedSession can be passed although it stands below, because function declarations are
  // hoisted; it reads actions when it runs.
  const { realtime, decisions, integration } = createChatRuntimeLayer({
    currentBotId,
    focusedViewId: views.focusedViewId,
    normalizeTarget: views.normalizeTarget,
    isFocusedTarget: views.isFocusedTarget,
    transcriptForTarget: views.transcriptForTarget,
    assistantStreams,
    firstSend,
    chatViews,
    recordUserSent: views.recordUserSent,
    releaseHiddenSessionView: views.releaseHiddenSessionView,
    refreshCurrentSession: views.refreshCurrentSession,
    resyncRuntimeTranscript: views.resyncRuntimeTranscript,
    loadInitialMessages: views.loadInitialMessages,
    bumpProjectionVersion: views.bumpProjectionVersion,
    removeTurnFromSession: routing.removeTurnFromSession,
    hasVisibleAssistantBlocks: routing.hasVisibleAssistantBlocks,
    rememberCommandEvent: commandEvents.rememberCommandEvent,
    rescopeSessionCommandEventToComposer: commandEvents.rescopeSessionCommandEventToComposer,
    transport,
    unsentInputs,
    unread,
    // Reads the list at the call, so it gives the session that is first at that time, or undefined
    // while the list is empty.
    anySessionId: () => sessions.sessions.value[0]?.id,
    promoteDraftView: views.promoteDraftChatView,
    sessionList: sessions,
    touchSessionInList: sessions.touchSessionInList,
    onBotSessionsActivityEvent: activity.handleActivity,
    onActivityStreamCoverageChanged: chatViews.setActivityStreamCoverage,
    onRuntimeSnapshotReconnected: activity.handleRuntimeSnapshotReconnected,
    createControlId: createInvocationId,
    sendFailedMessage: texts.sendFailedMessage,
    sendOutcomeUnknownMessage: texts.sendOutcomeUnknownMessage,
    workdirMismatchMessage: texts.workdirMismatchMessage,
    connectionLostMessage: texts.userInputConnectionLostMessage,
    resolveErrorMessage: resolveApiErrorMessage,
    showError: surroundings.showError,
    leaveDeletedSession,
  })

  /** Forgets a session that was deleted elsewhere. Only the server's refusals tell of that. */
  function leaveDeletedSession(botId: string, id: string) {
    // Several requests can be refused for one deleted session. The check keeps forgetSession from
    // running again once the list has the session marked as deleted.
    if (!sessions.isDeletedSession(botId, id)) actions.forgetSession(botId, id)
  }

  // The views, the external agents and the session actions get this in place of the realtime's own
  // function. The version is bumped after the stop, so that what recomputes on it sees the state
  // after the stop.
  function stopSessionRuntime(botId: string, id: string) {
    realtime.stopSessionRuntime(botId, id)
    views.bumpProjectionVersion()
  }

  // Ends what goes on in a session and removes its view. With isReplaced the unsent inputs move to
  // a new chat first and the sends end as unsent; otherwise the sends end as dropped, and the
  // inputs are released after that. In both cases the view goes last.
  function dropSessionView(botId: string, id: string, isReplaced = false) {
    if (isReplaced) unsentInputs.moveToNewChat(botId, id)
    // End the sends that are still under way in this session: nothing reports on them any more.
    for (const { invocationId } of assistantStreams.assistantStreamsForSession(botId, id)) {
      assistantStreams.rejectAssistantStream(invocationId, new StopError(isReplaced ? 'unsent' : 'dropped'))
    }
    if (!isReplaced) unsentInputs.releaseSession(botId, id)
    chatViews.removeSession(botId, id)
  }

  const agents = createExternalAgentController({
    selection,
    views,
    sessionList: sessions,
    api,
    userScopeGeneration,
    stopSessionRuntime,
    ensureBot: bots.ensureBot,
    draftWorkdirIdFor: (botId) => workdirs.sessionWorkdirIdFor(botId, { externalAgent: true }),
    // The id decides whether there is a path. With the id w1 and the workdir { path: '/work' } the
    // result is /work; with an empty id it is the empty text, and workingWorkdirFor is not asked.
    draftFolderPathFor: (botId) =>
      workdirs.sessionWorkdirIdFor(botId, { externalAgent: true })
        ? (workdirs.workingWorkdirFor(botId)?.path ?? '')
        : '',
  })
  const { runtimeRegistry, drafts } = agents

  // Closes the circle between the views and the runtime layer: the layer was built from the views,
  // and here the views get the layer's functions. Keep this ahead of anything that opens a chat,
  // which would need them.
  views.configure({
    runtimeProjection: realtime.runtimeProjection,
    startSessionRuntime: realtime.startSessionRuntime,
    stopSessionRuntime,
    refreshAppliedHook: sessions.touchSessionInList,
    ensureVisibleSummary: activity.ensureVisibleSessionSummary,
  })
  const targets = createChatTargets({ views, sessions, drafts })

  const bootstrap = createChatBootstrap({
    selection,
    views,
    sessions,
    workdirSessions,
    listRefresh,
    activity,
    realtime,
    bots,
    fsBeacon,
    api,
    userScopeGeneration,
    // Joins the sessions on screen with those whose send is pending. An id can occur twice:
    // visible s1 with pending s1 and s2 gives s1, s1, s2. sessionsWithSends is a const declared
    // below, which works because this runs after the build.
    visibleSessionIds: (botId) => [...chatViews.visibleSessionIds(botId), ...sessionsWithSends(botId)],
    // Not dropSessionView: that would end the sends still under way in a session one merely looks
    // away from.
    releasePreviousSession: (botId, id) => views.releaseHiddenSessionView(chatViews.getSession(botId, id)),
  })

  /** Sessions with a pending send. They must be followed again, or the send never learns that its run has ended. */
  const sessionsWithSends = (botId: string) =>
    chatViews
      .entries()
      .flatMap((view) => (view.botId === botId && view.sessionId ? view.sessionId : []))
      .filter((id) => views.hasPendingSend(botId, id))

  const actions = createSessionActions({
    selection,
    views,
    chatViews,
    targets,
    sessions,
    listRefresh,
    integration,
    runtimeRegistry,
    commandEvents,
    api,
    unread,
    userScopeGeneration,
    stopSessionRuntime,
    removeSessionView: dropSessionView,
    forkFailedMessage: texts.forkFailedMessage,
    reportApiError,
  })

  const reloadHistory = createHistoryReload({
    selection,
    api,
    sessions,
    workdirSessions,
    chatViews,
    actions,
    userScopeGeneration,
    reportApiError,
  })

  /** Drops all data of the user and the team. Their late answers then change nothing. */
  function resetUserScopedState({ clearSelection = false, stopRuns = false }: ResetOptions = {}) {
    // Goes ahead of the rest: the steps below give up requests and reject sends, and whatever
    // wakes up from that must already find itself in a past scope.
    userScopeGeneration.advance()
    // Reset this first: the requests that are given up below must not be written back to a device that was cleared.
    unsentInputs.reset()
    realtime.stopStreams()
    // Abort before the socket closes, so that the server gets the stops.
    integration.abortAllAssistantStreams({ stopRuns })
    realtime.leaveWebSocket()
    listRefresh.resetRefreshCoordinator()
    sessions.clearDeletedSessionIds()
    sessions.replaceSessions([])
    sessions.clearRememberedSessions()
    sessions.sessionsCursor.value = null
    // A page that was still loading belongs to the old scope and is not taken in any more, so its
    // flag is taken back here.
    sessions.loadingMoreSessions.value = false
    workdirSessions.reset()
    bots.reset()
    selection.showNewChat()
    if (clearSelection) currentBotId.value = null
    views.reset()
    agents.reset()
    bootstrap.reset()
    actions.reset()
    activity.reset({ userScope: true })
    views.draftSessionCreations.clear()
    commandEvents.resetCommandEvents()
    fsBeacon.resetFsBeacon()
    assistantStreams.clearStreamHistory()
    decisions.reset()
    tasks.clearBackgroundTasks()
  }

  const commands = createChatCommands({
    selection,
    views,
    targets,
    bots,
    agents,
    commandEvents,
    api,
    userScopeGeneration,
  })
  const send = createChatSend({
    selection,
    views,
    assistantStreams,
    firstSend,
    routing,
    targets,
    sessions,
    actions,
    realtime,
    integration,
    agents,
    commands,
    commandEvents,
    unsentInputs,
    unread,
    userScopeGeneration,
    sessionWorkdirIdFor: (botId) => workdirs.sessionWorkdirIdFor(botId, { externalAgent: false }),
    // Tells whether something was sent or is running in the session. It asks the cheapest source
    // first: the state held here, then the server's queues, then the transcript. A request that
    // fails rejects the whole answer, so a caller must not read a failure as "not in use".
    async isSessionInUse(botId, id) {
      // A function and not a value, because it is asked again after the requests, when the state
      // may have changed.
      const isBusy = () => views.hasPendingSend(botId, id) || views.isSessionStreaming(botId, id)
      if (isBusy()) return true
      // The defaults stand in for a queue that the answer leaves out. With steer missing and one
      // entry in follow_up the sum is 1, and the session counts as used.
      const { steer = [], follow_up = [] } = await api.fetchSessionQueues(botId, id)
      if (steer.length + follow_up.length > 0) return true
      // A message that was sent there since may have its reply already.
      const turns = await views.fetchSessionWindow(botId, id)
      // Looks at the local state once more, since a send may have begun here during the two
      // requests. An empty transcript alone would miss it.
      return turns.length > 0 || isBusy()
    },
    createInvocationId,
    commandErrorMessage: texts.commandErrorMessage,
    sendFailedMessage: texts.sendFailedMessage,
  })

  const recovery = createInitializeRecovery({ selection, bootstrap, reportApiError })
  // Bound after the parts are built, because the watch gets resetUserScopedState, which reaches
  // into the parts above and needs them to exist.
  bindBotIdInitializeWatch({ selection, recovery, resetUserScopedState })
  const stopListening = surroundings.onAuthSessionCleared(({ reason }) => {
    // A logout stops the runs as well; when the session was cleared for another reason, they are
    // left to go on.
    resetUserScopedState({ clearSelection: true, stopRuns: reason === 'logout' })
    // Comes after the reset, whose aborts still need an open connection to reach the server. The
    // reset itself just leaves the socket.
    realtime.stopWebSocket()
  })
  onScopeDispose(() => {
    stopListening()
    activity.dispose()
    realtime.stopStreams()
    realtime.stopWebSocket()
  })

  // The parts themselves stay inside. Some members get another name on the way out, for example
  // isCreatingDraft becomes isChatViewCreatingSession and waitingFor becomes returnedInputsFor, so
  // search for both names when you change one.
  return {
    messages: views.messages,
    chatView: views.chatView,
    bindChatView: views.bindChatView,
    unbindChatView: views.unbindChatView,
    focusChatView: views.focusChatView,
    promoteDraftChatView: views.promoteDraftChatView,
    chatTargetFor: targets.targetFor,
    workspaceTargetSelectionFor: views.workspaceTargetSelectionFor,
    setWorkspaceTargetSelection: views.setWorkspaceTargetSelection,
    initializeWorkspaceTargetSelection: views.initializeWorkspaceTargetSelection,
    resetWorkspaceTargetSelection: views.resetWorkspaceTargetSelection,
    chatReadOnlyFor: targets.readOnlyFor,
    chatCanForkFor: targets.canForkFor,
    isChatViewStreaming: views.isChatViewStreaming,
    isChatViewStopping: views.isChatViewStopping,
    isChatViewUnacknowledged: views.isChatViewUnacknowledged,
    isConnectionLost: realtime.isConnectionLost,
    reconnectNow: realtime.reconnectNow,
    isChatViewCreatingSession: views.isCreatingDraft,
    streaming: views.streaming,
    streamingSessionIds: views.streamingSessionIds,
    isSessionCompacting: activity.isSessionCompacting,
    beginSessionCompaction: activity.beginSessionCompaction,

    sessions: sessions.sessions,
    sessionsCursor: sessions.sessionsCursor,
    hasMoreSessions: sessions.hasMoreSessions,
    loadingMoreSessions: sessions.loadingMoreSessions,
    scheduleActivityRevisions: activity.scheduleActivityRevisions,
    loadMoreSessions: activity.loadMoreSessions,
    activeSession: sessions.activeSession,
    knownSessions: sessions.knownSessions,
    knownSessionSummary: sessions.knownSessionSummary,
    ensureVisibleSessionSummary: activity.ensureVisibleSessionSummary,
    fetchSession: activity.fetchSession,
    visibleSessionSummaryFailed: activity.visibleSessionSummaryFailed,
    workdirSessionsFor: workdirSessions.workdirSessionsFor,
    workdirSessionsState: workdirSessions.workdirSessionsState,
    ensureWorkdirSessions: workdirSessions.ensureWorkdirSessions,
    loadMoreWorkdirSessions: workdirSessions.loadMoreWorkdirSessions,
    activeChatReadOnly: sessions.activeChatReadOnly,

    acpRuntimeStatuses: runtimeRegistry.acpRuntimeStatuses,
    acpRuntimePending: runtimeRegistry.acpRuntimePending,
    pendingExternalAgentStateFor: drafts.pendingExternalAgentStateFor,

    sessionId,
    currentBotId,
    bots: bots.bots,
    isSessionStreaming: views.isSessionStreaming,
    loadingChats: bootstrap.loadingChats,
    sessionsLoadFailed: bootstrap.sessionsLoadFailed,
    loadingMessages: views.loadingMessages,
    loadingOlder: views.loadingOlder,
    hasMoreOlder: views.hasMoreOlder,
    returnedInputsFor: unsentInputs.waitingFor,
    recoverUnsentInputs: unsentInputs.recover,
    rememberUnsentInput: unsentInputs.remember,
    keepUnsentInput: unsentInputs.keep,
    releaseUnsentInput: unsentInputs.release,
    giveBackUnsentInput: unsentInputs.giveBack,
    takeUnsentInput: unsentInputs.take,
    hasUnsentInput: unsentInputs.hasFrom,
    firstSendFor: firstSend.entryFor,
    isSessionTentative: firstSend.isSessionTentative,
    commandEventForScope: commandEvents.commandEventForScope,
    beginCommandEvent: commandEvents.beginCommandEvent,
    fsChangedAt: fsBeacon.fsChangedAt,
    markFsChanged: fsBeacon.markFsChanged,
    affectsPath: fsBeacon.affectsPath,
    fsEventForPath: fsBeacon.fsEventForPath,
    backgroundTaskFor: tasks.backgroundTaskFor,

    initialize: bootstrap.initialize,
    initializeWithRecovery: recovery.initializeWithRecovery,
    retryInitialSessionLoad: views.retryInitialSessionLoad,
    refreshBots: bots.refreshBots,
    selectBot: bootstrap.selectBot,
    selectSession: bootstrap.selectSession,
    selectDraft: bootstrap.selectDraft,
    userSentInSession: views.userSentInSession,
    draftPromoted: views.draftPromoted,
    draftViewRequested: agents.draftViewRequested,
    applyDraftViewRequest: agents.applyDraftViewRequest,
    resetUserScopedState,
    forkedSessionRequested: actions.forkedSessionRequested,
    deletedSession: actions.deletedSession,
    isDeletedSession: sessions.isDeletedSession,

    chosenAgentFor: drafts.chosenAgentFor,
    chooseAgent: drafts.chooseAgent,
    setDefaultAgent: drafts.setDefaultAgent,
    ensurePendingACPRuntime: drafts.ensurePendingACPRuntime,
    setPendingACPModel: drafts.setPendingACPModel,
    setPendingACPMode: drafts.setPendingACPMode,
    setPendingRuntimeMode: drafts.setPendingRuntimeMode,
    setPendingACPReasoning: drafts.setPendingACPReasoning,
    createExternalAgentSession: agents.sessions.createExternalAgentSession,
    acpRuntimeKey: runtimeRegistry.acpRuntimeKey,
    ensureACPRuntime: runtimeRegistry.ensureACPRuntime,
    setACPRuntimeMode: runtimeRegistry.setACPRuntimeMode,
    setACPRuntimeModel: runtimeRegistry.setACPRuntimeModel,
    setACPRuntimeReasoning: runtimeRegistry.setACPRuntimeReasoning,

    removeSession: actions.removeSession,
    removeSessions: actions.removeSessions,
    reloadHistory,
    renameSession: actions.renameSession,
    forkTurn: actions.forkTurn,
    sendMessage: send.sendMessage,
    retryLatestAssistant: send.retryLatestAssistant,
    editLatestUser: send.editLatestUser,
    respondToolApproval: decisions.respondToolApproval,
    respondUserInput: decisions.respondUserInput,
    loadOlderMessages: views.loadOlderMessages,
    findMessageIdByExternalId: views.findMessageIdByExternalId,
    locateMessageByExternalId: views.locateMessageByExternalId,
    clearCommandEvent: commandEvents.clearCommandEvent,
    abort: integration.abort,
  }
}
