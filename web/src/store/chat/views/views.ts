/*
 * Resolves loosely given chat targets to views and routes history, sending and workspace choices
 * to the view that is meant. A partial target is first filled in from the window's selected bot,
 * session and focused view, then looked up in a registry that creates the view if needed; the
 * transcript of that view does the loading. The registry, the stream registry, the first-send
 * tracker and the activity queries are built together here and reach each other through callbacks.
 * Binding, unbinding and promoting views also start or stop session runtimes through hooks, which
 * do nothing until `configure` has been called.
 */
import { computed, type ComputedRef, ref, type Ref, shallowReactive } from 'vue'
import { type AssistantStreamRegistry, createAssistantStreamRegistry } from '../send/assistant-streams'
import { createFirstSendTracker, type FirstSendTracker } from '../send/first-send'
import type { SelectionWriter } from '../selection-writer'
import { restoreTerminalRuntimeErrors } from '../runtime/runtime-transcript-merge'
import { createSignal } from '../signal'
import type { CommitInitialHistory, TranscriptController, TranscriptDeps } from '../transcript/transcript'
import type {
  ChatMessage,
  ChatViewTarget,
  ChatViewTargetInput,
  ChoiceSource,
  RuntimeProjection,
  RuntimeTranscript,
  Signal,
  UITurn,
  WorkspaceTargetSelection,
  WorkspaceTargetSummary,
} from '../types'
import type { ChatView } from './chat-view'
import { createViewActivity, type ViewActivity } from './view-activity'
import { type ChatViewRegistry, createChatViewRegistry, type PanelBindingChange } from './view-registry'

/** Stands for "no bot" in a complete target. */
export const UNBOUND_BOT_ID = '__unbound__'

/**
 * The whole object is spread into the view registry. Of the selection, this code itself reads
 * `currentBotId` and `sessionId` as refs, and calls `showSession` when a promoted draft was in
 * front.
 */
export interface ChatViewsDeps
  extends
    Pick<SelectionWriter, 'currentBotId' | 'sessionId' | 'showSession'>,
    Pick<
      TranscriptDeps,
      | 'rememberBackgroundTask'
      | 'applyPendingBackgroundEventsToTool'
      | 'bumpFsChangedAtIfFsMutation'
      | 'fetchMessages'
      | 'locateMessage'
      | 'reportApiError'
    > {}

/** Functions of parts that are created after the views. Until `configure` sets them, they do nothing. */
export interface ChatViewsHooks {
  /**
   * Undefined means that no live state is known for the session: there is then no current run, and
   * a reload falls back to the transcript its caller passed, if there is one.
   */
  runtimeProjection: (sessionId: string) => RuntimeProjection | undefined
  startSessionRuntime: (botId: string, sessionId: string) => void
  stopSessionRuntime: (botId: string, sessionId: string) => void
  refreshAppliedHook: (sessionId: string, newestTurnAt: string | undefined) => void
  ensureVisibleSummary: (botId: string, sessionId: string) => unknown
}

export interface DraftPromotion {
  botId: string
  viewId: string
  sessionId: string
}

export interface UserSent {
  id: string
  botId: string
  viewId: string
  wasDraft: boolean
}

/** Finds and changes chat views. A target may leave out what the window's selection says. */
export interface ChatViews extends ViewActivity {
  readonly focusedViewId: Readonly<Ref<string>>
  /**
   * The number itself carries no meaning. Raising it makes reactive code that has read it run
   * again.
   */
  readonly projectionVersion: Readonly<Ref<number>>
  bumpProjectionVersion: () => void
  readonly draftPromoted: Signal<DraftPromotion>
  readonly userSentInSession: Signal<UserSent>
  /** The drafts whose session is being created right now, by their creation key. */
  readonly draftSessionCreations: Set<string>
  readonly chatViews: ChatViewRegistry
  readonly assistantStreams: AssistantStreamRegistry
  readonly firstSend: FirstSendTracker

  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  /**
   * Fills in the target first, so leaving it out asks about the window's own selection.
   */
  isFocusedTarget: (target?: ChatViewTargetInput) => boolean
  chatView: (target?: ChatViewTargetInput) => ChatView
  transcriptForTarget: (target?: ChatViewTargetInput) => TranscriptController
  sessionTranscript: (botId: string, sessionId: string) => TranscriptController
  transcriptForTurn: (turn: ChatMessage) => TranscriptController | undefined
  draftCreationKey: (target: ChatViewTargetInput) => string
  isCreatingDraft: (target: ChatViewTargetInput) => boolean

  readonly messages: ComputedRef<readonly ChatMessage[]>
  readonly loadingMessages: ComputedRef<boolean>
  readonly loadingOlder: ComputedRef<boolean>
  readonly hasMoreOlder: ComputedRef<boolean>
  clearHistoryView: TranscriptController['clearHistoryView']
  prepareForInitialization: TranscriptController['prepareForInitialization']

  refreshCurrentSession: (botId?: string, sessionId?: string) => Promise<void>
  /**
   * Does nothing if the session has no view.
   */
  resyncRuntimeTranscript: (botId: string, sessionId: string, transcript: RuntimeTranscript) => Promise<void>
  retryInitialSessionLoad: (botId: string, sessionId: string) => Promise<void>
  loadInitialMessages: (botId: string, sessionId: string, commit: CommitInitialHistory) => Promise<void>
  fetchSessionWindow: (botId: string, sessionId: string) => Promise<UITurn[]>
  loadOlderMessages: (target?: ChatViewTargetInput) => Promise<number>
  findMessageIdByExternalId: (externalMessageId: string, target?: ChatViewTargetInput) => string | undefined
  locateMessageByExternalId: (
    externalMessageId: string,
    target?: ChatViewTargetInput,
  ) => Promise<string | undefined>

  workspaceTargetSelectionFor: (target?: ChatViewTargetInput) => WorkspaceTargetSelection
  setWorkspaceTargetSelection: (
    target: ChatViewTargetInput | undefined,
    targetId: string,
    snapshot?: WorkspaceTargetSummary | null,
    source?: ChoiceSource,
  ) => void
  /**
   * Sets a target without overruling a choice the user has made; see the precedence in the
   * implementation.
   */
  initializeWorkspaceTargetSelection: (
    target: ChatViewTargetInput | undefined,
    targetId: string,
    snapshot: WorkspaceTargetSummary | null,
    source: ChoiceSource,
  ) => void
  resetWorkspaceTargetSelection: (target?: ChatViewTargetInput) => void

  bindChatView: (panelId: string, target: ChatViewTargetInput, visible?: boolean) => ChatView
  unbindChatView: (panelId: string, expectedBotId?: string) => void
  focusChatView: (viewId: string) => void
  promoteDraftChatView: (target: ChatViewTargetInput, sessionId: string) => ChatView
  releaseHiddenSessionView: (view: ChatView | undefined) => void
  releaseSessionRuntime: (botId: string, sessionId: string) => void
  recordUserSent: (botId: string, sessionId: string, viewId: string, wasDraft: boolean) => void
  configure: (hooks: ChatViewsHooks) => void
  reset: () => void
}

/**
 * Lets views be created and bound before `configure` has run, without null checks at the places
 * that call a hook.
 */
const UNCONFIGURED: ChatViewsHooks = {
  runtimeProjection: () => undefined,
  startSessionRuntime: () => {},
  stopSessionRuntime: () => {},
  refreshAppliedHook: () => {},
  ensureVisibleSummary: () => {},
}

/**
 * The parts below refer to each other in a circle, so some callbacks name constants that are
 * declared further down, such as `activity` and `liveTranscript`. That works as long as no
 * callback runs while the parts are being created: reading such a constant before its declaration
 * has run throws a ReferenceError.
 */
export function createChatViews(deps: ChatViewsDeps): ChatViews {
  const { currentBotId, sessionId } = deps
  // Callbacks read this variable at the moment they are called, so hooks set later reach parts
  // that already exist. Copying a hook out of it during creation would keep the empty one.
  let hooks = UNCONFIGURED
  const focusedViewId = ref('chat')
  const projectionVersion = ref(0)
  const draftPromoted = createSignal<DraftPromotion>()
  const userSentInSession = createSignal<UserSent>()
  // Reactive, so that a computed value that calls `isCreatingDraft` updates when a key is added or
  // removed.
  const draftSessionCreations = shallowReactive(new Set<string>())

  const firstSend = createFirstSendTracker()
  const assistantStreams = createAssistantStreamRegistry({
    // A turn that is in no registered view any more is skipped.
    finishAssistantTurn: (turn) => transcriptForTurn(turn)?.finishAssistantTurn(turn),
  })
  const chatViews = createChatViewRegistry({
    ...deps,
    isTurnRuntimeOwned: (session, turnId) => activity.isTurnRuntimeOwned(session, turnId),
    isSendPending: (invocationId) => assistantStreams.getAssistantStream(invocationId) !== undefined,
    // A pending send learns of its run through its view, so keep that view.
    isSessionStreaming: (botId, session) =>
      activity.isSessionStreaming(botId, session) || activity.hasPendingSend(botId, session),
    // Runs for a view whose history was refreshed. Terminal errors of the live run are put back
    // into the messages before the hook is told, so the hook finds them in place. A draft has no
    // session and needs neither step.
    onRefreshApplied({ transcript, sessionId: session }, newestTurnAt) {
      if (!session) return
      restoreTerminalRuntimeErrors(transcript.messages, liveTranscript(session))
      hooks.refreshAppliedHook(session, newestTurnAt)
    },
    // An evicted view must not leave its session's runtime going. Drafts have no session, so there
    // is nothing to stop.
    onEvict(view) {
      if (view.sessionId) hooks.stopSessionRuntime(view.botId, view.sessionId)
    },
  })
  const activity = createViewActivity({
    currentBotId,
    sessionId,
    chatViews,
    assistantStreams,
    firstSend,
    projectionVersion,
    currentRun: (session) => hooks.runtimeProjection(session)?.currentRunView,
    normalizeTarget,
  })

  const liveTranscript = (session: string) => hooks.runtimeProjection(session)?.transcript

  // Completes a target from the window's selection. With bot `b1`, session `s1` and view `chat`
  // selected, `{}` gives `b1`, `s1`, `chat`, while `{ sessionId: null }` gives `b1`, null, `chat`,
  // which is the draft of that view.
  function normalizeTarget(target: ChatViewTargetInput = {}): ChatViewTarget {
    // The test is for the key, not the value: a `sessionId` that is present but null or undefined
    // asks for a draft, and a missing one means the window's session. Using `??` here would turn a
    // request for a draft into the open session.
    const session = 'sessionId' in target ? target.sessionId : sessionId.value
    // An empty bot id is not replaced by the window's bot but becomes the unbound id; an empty
    // view id does fall back to the focused view.
    return {
      botId: (target.botId ?? currentBotId.value) || UNBOUND_BOT_ID,
      sessionId: session || null,
      viewId: target.viewId || focusedViewId.value,
    }
  }

  // Compares with the raw selection, so with no bot selected the result is false: the completed
  // target then holds the unbound id, which differs from the empty selection.
  function isFocusedTarget(target?: ChatViewTargetInput) {
    const meant = normalizeTarget(target)
    return (
      meant.botId === currentBotId.value &&
      meant.viewId === focusedViewId.value &&
      meant.sessionId === sessionId.value
    )
  }

  // Looking up a view can create it, so even a call that just reads, such as
  // `workspaceTargetSelectionFor`, may add one to the registry.
  const chatView = (target?: ChatViewTargetInput) => chatViews.getOrCreate(normalizeTarget(target))
  // Takes bot and session from the caller instead of the window, so late results for a session the
  // user has left still reach that session's view.
  const sessionView = (botId: string, session: string) =>
    chatViews.getOrCreate({ botId, sessionId: session, viewId: focusedViewId.value })

  // Searches by the turn itself, since a turn handed over by a stream comes without its bot,
  // session or view.
  function transcriptForTurn(turn: ChatMessage) {
    return chatViews.entries().find(({ transcript }) => transcript.hasTurn(turn))?.transcript
  }

  // The session is left out of the key. The null character keeps the two ids apart: `a` with `bc`
  // and `ab` with `c` would otherwise both give `abc`.
  function draftCreationKey(target: ChatViewTargetInput) {
    const { botId, viewId } = normalizeTarget(target)
    return `${botId}\0${viewId}`
  }

  // Follows the selection: when the bot, session or focused view changes, the computed values
  // built on it switch to the other transcript.
  const focusedTranscript = computed(() => chatView().transcript)

  // Loads the first page of a session. The load is masked unless the view was born here or is
  // already up to date, so messages on screen are not hidden needlessly.
  async function loadInitialMessages(botId: string, session: string, commit: CommitInitialHistory) {
    const view = sessionView(botId, session)
    const { clientBorn, transcript } = view
    // Messages already held count as current if the view was initialized, did not go stale while
    // hidden, and the bot's activity stream is covered. An initialized view without messages is
    // still loaded with a mask.
    const isUpToDate =
      view.initialized &&
      transcript.messages.length > 0 &&
      !view.staleWhileHidden &&
      chatViews.isActivityStreamCovered(botId)
    // Clears the failure of an earlier attempt before the new one starts, so a retry does not
    // begin in the failed state.
    view.initialLoadFailed.value = false
    await transcript.loadInitialMessages(commit, {
      mask: !clientBorn && !isUpToDate,
      onError() {
        // A failure is flagged just for views with nothing to fall back on. A view born here or
        // initialized before keeps its messages instead. `clientBorn` is the value from the start
        // of the load.
        view.initialLoadFailed.value = !clientBorn && !view.initialized
      },
    })
    // Reset this only after the history has loaded: until then, what was sent from here has to stay on screen.
    view.clientBorn = false
  }

  /** Reloads the history, and applies the live run to it again. */
  function refreshWithRun({ transcript }: ChatView, session: string, known?: RuntimeTranscript) {
    return transcript.refreshCurrentSession(() => {
      // Take the newest state: the run has gone on while the page was loading.
      const run = liveTranscript(session) ?? known
      // With neither a live transcript nor a `known` one, the loaded history stays as it is.
      if (run) transcript.applyRuntimeTranscript(run)
    })
  }

  // Called without a source, this records the choice as the user's, which later initializations
  // then respect.
  function setWorkspaceTarget(
    target: ChatViewTargetInput | undefined,
    targetId: string,
    snapshot: WorkspaceTargetSummary | null = null,
    source: ChoiceSource = 'user',
  ) {
    // An empty id does not clear the choice; `resetWorkspaceTargetSelection` does that.
    if (!targetId) return
    const view = chatView(target)
    view.workspaceTargetId.value = targetId
    // Stores a copy whose `target_id` is forced to match the chosen id: a snapshot of `a` passed
    // with target `b` is kept as `b`. The caller's object is not changed, and null stays null.
    view.workspaceTargetSnapshot.value = snapshot && { ...snapshot, target_id: targetId }
    view.workspaceTargetSelectionSource.value = source
  }

  // Stops a session's runtime once no panel shows it. Callers may pass whatever view they got,
  // since drafts, missing views and visible ones are ignored.
  function releaseHiddenSessionView(view?: ChatView | null) {
    if (!view?.sessionId || view.visiblePanelIds.size > 0) return
    const { botId, sessionId: session } = view
    // A running answer or a send still waiting for its run needs the runtime, even while hidden.
    // Stopping here would cut it off from its updates.
    if (activity.isSessionStreaming(botId, session) || activity.hasPendingSend(botId, session)) return
    hooks.stopSessionRuntime(botId, session)
    // If pruning evicts this very view, `onEvict` asks for the same stop again, so the stop hook
    // has to bear being called twice.
    chatViews.prune()
  }

  // Applies the effects of a panel change: the session that lost its panel is released first, then
  // the newly shown one is started.
  function followVisibility(
    { view, activatedSession, deactivatedSession }: PanelBindingChange,
    visible: boolean,
  ) {
    releaseHiddenSessionView(deactivatedSession)
    if (activatedSession) startRuntime(activatedSession)
    if (visible && view.sessionId) hooks.ensureVisibleSummary(view.botId, view.sessionId)
  }

  function startRuntime({ botId, sessionId: session }: ChatView) {
    if (session) hooks.startSessionRuntime(botId, session)
  }

  return {
    focusedViewId,
    projectionVersion,
    // `void` keeps the old number from being returned.
    bumpProjectionVersion: () => void projectionVersion.value++,
    draftPromoted: draftPromoted.signal,
    userSentInSession: userSentInSession.signal,
    draftSessionCreations,
    chatViews,
    assistantStreams,
    firstSend,

    normalizeTarget,
    isFocusedTarget,
    chatView,
    // Resolves the target at the time of the call; a caller that keeps the result stays with that
    // transcript after the selection changes.
    transcriptForTarget: (target) => chatView(target).transcript,
    sessionTranscript: (botId, session) => sessionView(botId, session).transcript,
    transcriptForTurn,
    draftCreationKey,
    // A target that leaves out its session takes the window's, so while a session is open `{
    // viewId }` gives false. Pass `sessionId: null` to ask about the draft.
    isCreatingDraft: (target) =>
      !normalizeTarget(target).sessionId && draftSessionCreations.has(draftCreationKey(target)),

    messages: computed(() => focusedTranscript.value.visibleMessages.value),
    loadingMessages: computed(() => focusedTranscript.value.loadingMessages.value),
    loadingOlder: computed(() => focusedTranscript.value.loadingOlder.value),
    hasMoreOlder: computed(() => focusedTranscript.value.hasMoreOlder.value),
    // Looks up the transcript on each call, so it acts on the chat that is focused then.
    clearHistoryView: (options) => focusedTranscript.value.clearHistoryView(options),
    prepareForInitialization: () => focusedTranscript.value.prepareForInitialization(),

    // Reloads the history without applying the live run again, unlike the two methods below. An
    // empty string for either id is not replaced by the selection, and the call then does nothing.
    async refreshCurrentSession(botId, session) {
      const bot = botId ?? currentBotId.value
      const id = session ?? sessionId.value
      if (bot && id) await sessionView(bot, id).transcript.refreshCurrentSession()
    },
    async resyncRuntimeTranscript(botId, session, transcript) {
      // Looks the view up without creating it: a session that has no view has no transcript to
      // repair.
      const view = chatViews.getSession(botId, session)
      if (view) await refreshWithRun(view, session, transcript)
    },
    async retryInitialSessionLoad(botId, session) {
      // Creates the view if needed, and has no transcript to fall back on besides the live one.
      if (botId && session) await refreshWithRun(sessionView(botId, session), session)
    },
    loadInitialMessages,
    fetchSessionWindow: (botId, session) => sessionView(botId, session).transcript.fetchSessionWindow(),
    loadOlderMessages: (target) => chatView(target).transcript.loadOlderMessages(),
    findMessageIdByExternalId: (id, target) => chatView(target).transcript.findMessageIdByExternalId(id),
    locateMessageByExternalId: (id, target) => chatView(target).transcript.locateMessageByExternalId(id),

    ...activity,

    workspaceTargetSelectionFor(target) {
      const view = chatView(target)
      return {
        targetId: view.workspaceTargetId.value,
        snapshot: view.workspaceTargetSnapshot.value,
        source: view.workspaceTargetSelectionSource.value,
      }
    },
    setWorkspaceTargetSelection: setWorkspaceTarget,
    // An unset choice accepts any source. A user's choice is not replaced, and another one gives
    // way unless the newcomer is just a default: `default` is kept against `default`, but replaced
    // by `user`.
    initializeWorkspaceTargetSelection(target, targetId, snapshot, source) {
      const chosenBy = chatView(target).workspaceTargetSelectionSource.value
      if (chosenBy === 'unset' || (chosenBy !== 'user' && source !== 'default')) {
        setWorkspaceTarget(target, targetId, snapshot, source)
      }
    },
    // Going back to `unset` matters as much as clearing the id: it lets the next initialization
    // fill in a target again, even after a user's choice.
    resetWorkspaceTargetSelection(target) {
      const view = chatView(target)
      view.workspaceTargetId.value = ''
      view.workspaceTargetSnapshot.value = null
      view.workspaceTargetSelectionSource.value = 'unset'
    },

    // Shows a target in a panel and returns its view. Runtimes follow the change first; a draft
    // then gets its first-send state settled.
    bindChatView(panelId, target, visible = true) {
      const change = chatViews.bindPanel(panelId, normalizeTarget(target), visible)
      const { view } = change
      followVisibility(change, visible)
      if (view.kind === 'draft') {
        firstSend.leaveView(view)
        // Show a first message that is still being sent, also after its panel was closed and opened again.
        const first = firstSend.entryFor(view)
        // An entry that was not revealed before stays as it is.
        if (first?.revealed) firstSend.reveal(first.invocationId)
      }
      return view
    },
    // Unbinding may yield no view, which the release accepts.
    unbindChatView: (panelId, expectedBotId) =>
      releaseHiddenSessionView(chatViews.unbindPanel(panelId, expectedBotId)),
    focusChatView(viewId) {
      // An empty id keeps the present focus, so there is always a view id to fill targets with.
      focusedViewId.value = viewId || focusedViewId.value
    },

    // Turns a draft into the view of its new session. Whether the draft is in front is determined
    // before anything changes, because `showSession` alters the selection that the test compares
    // with. Listeners are told last, when view, selection and runtime are in place.
    promoteDraftChatView(target, session) {
      const { botId, viewId } = normalizeTarget(target)
      // The window stays with a new chat that becomes a session, unless the user has opened another chat since.
      const isInFront = isFocusedTarget({ botId, viewId, sessionId: null })
      // The pending first message is found by bot and view, and tied to the new session before the
      // view is promoted.
      const first = firstSend.entryFor({ botId, viewId })
      if (first) firstSend.admit(first.invocationId, session)
      const view = chatViews.promoteDraft(botId, viewId, session)
      if (isInFront) deps.showSession(session)
      // A draft has no runtime, so a visible one needs it started now. A hidden view gets its
      // runtime when a panel shows it.
      if (view.visiblePanelIds.size > 0) startRuntime(view)
      draftPromoted.raise({ botId: view.botId, viewId, sessionId: view.sessionId ?? session })
      return view
    },
    releaseHiddenSessionView,
    // With a view, the usual checks for panels, runs and pending sends decide. Without one there
    // are no panels to look at, so the runtime stops unless the session is streaming.
    releaseSessionRuntime(botId, session) {
      const view = chatViews.getSession(botId, session)
      if (view) releaseHiddenSessionView(view)
      else if (!activity.isSessionStreaming(botId, session)) hooks.stopSessionRuntime(botId, session)
    },
    recordUserSent: (botId, id, viewId, wasDraft) => userSentInSession.raise({ id, botId, viewId, wasDraft }),

    configure(next) {
      // Replaces the whole set, so the object passed must hold all the hooks.
      hooks = next
    },
    // The configured hooks stay set, so views can be used again without another `configure`.
    reset() {
      draftPromoted.clear()
      userSentInSession.clear()
      chatViews.resetAll()
      firstSend.reset()
    },
  }
}
