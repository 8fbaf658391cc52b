/*
 * Describes the one object through which the rest of the chat core reaches its views, their
 * transcripts and their activity. Callers pass partial targets, which are completed from the
 * window's selection before a view is looked up. The registry of views, the reply streams and the
 * first sends are exposed next to the methods, so that other parts share the same instances. Some
 * helpers depend on the views themselves, so they are handed over later, through `configure`.
 */
import type { ComputedRef, Ref, WritableComputedRef } from 'vue'
import type { AssistantStreamRegistry } from './assistant-streams'
import type { FirstSendTracker } from './first-send'
import { notBuiltYet } from './not-built-yet'
import type { CommitInitialHistory, TranscriptController, TranscriptDeps } from './transcript'
import type {
  ChatMessage,
  ChatSelection,
  ChatView,
  ChatViewTarget,
  ChatViewTargetInput,
  ChoiceSource,
  RuntimeProjection,
  RuntimeTranscript,
  Signal,
  UITurn,
  WorkspaceTargetSelection,
  WorkspaceTargetSummary,
} from './types'
import type { ChatViewRegistry } from './view-registry'

/** Stands for "no bot" in a complete target. */
export const UNBOUND_BOT_ID = '__unbound__'

/**
 * `Readonly` only keeps the two refs from being replaced. The value of `currentBotId` can still be
 * written through its type, while `sessionId` is read-only by its own type in `ChatSelection`.
 */
export interface ChatViewsDeps
  extends
    Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>>,
    Pick<
      TranscriptDeps,
      | 'rememberBackgroundTask'
      | 'applyPendingBackgroundEventsToTool'
      | 'bumpFsChangedAtIfFsMutation'
      | 'fetchMessages'
      | 'locateMessage'
      | 'reportApiError'
    > {}

/** What exists only after the views do; until `configure` each of them does nothing. */
export interface ChatViewsHooks {
  runtimeProjection: (sessionId: string) => RuntimeProjection | undefined
  startSessionRuntime: (botId: string, sessionId: string) => void
  stopSessionRuntime: (botId: string, sessionId: string) => void
  discardDraft: (view: ChatView) => void
  invalidateDraftCommand: (target: ChatViewTargetInput) => void
  saveDraftExternalAgent: () => void
  activateDraftExternalAgent: (target: ChatViewTargetInput) => void
  refreshAppliedHook: (sessionId: string, newestTurnAt: string | undefined) => void
  ensureVisibleSummary: (botId: string, sessionId: string) => unknown
}

/**
 * Carries both addresses, the view that showed the draft and the session it became, so that a
 * listener can move what it kept under the first to the second.
 */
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

/** The way to every chat view: by a target, which may leave out what the window's selection says. */
export interface ChatViews {
  readonly focusedViewId: Readonly<Ref<string>>
  /**
   * Runs are not reactive, so a computed that reads a run must read this number too, or it keeps
   * its old answer. `bumpProjectionVersion` is the way to raise it, as the ref is read-only here.
   */
  readonly projectionVersion: Readonly<Ref<number>>
  bumpProjectionVersion: () => void
  /**
   * Being a `Signal`, it holds only the latest occurrence and is null before the first one. Watch
   * it rather than read it once.
   */
  readonly draftPromoted: Signal<DraftPromotion>
  readonly userSentInSession: Signal<UserSent>
  /** The drafts whose session is being made right now, by their creation key. */
  readonly draftSessionCreations: Set<string>
  readonly chatViews: ChatViewRegistry
  readonly assistantStreams: AssistantStreamRegistry
  readonly firstSend: FirstSendTracker

  /**
   * Leaving out `sessionId` and passing null are different requests. With session a selected, `{}`
   * means a, but `{ sessionId: null }` means the draft.
   */
  normalizeTarget: (target?: ChatViewTargetInput) => ChatViewTarget
  isFocusedTarget: (target?: ChatViewTargetInput) => boolean
  chatView: (target?: ChatViewTargetInput) => ChatView
  transcriptForTarget: (target?: ChatViewTargetInput) => TranscriptController
  sessionTranscript: (botId: string, sessionId: string) => TranscriptController
  transcriptForTurn: (turn: ChatMessage) => TranscriptController | undefined
  draftCreationKey: (target: ChatViewTargetInput) => string
  isCreatingDraft: (target: ChatViewTargetInput) => boolean

  /**
   * These take no target, so there is one answer for the whole window; for a certain chat, go
   * through `transcriptForTarget`.
   */
  readonly messages: ComputedRef<readonly ChatMessage[]>
  readonly loadingMessages: ComputedRef<boolean>
  readonly loadingOlder: ComputedRef<boolean>
  readonly hasMoreOlder: ComputedRef<boolean>
  readonly hasLoadedOlder: WritableComputedRef<boolean>
  /**
   * These three borrow their types from `TranscriptController`, so a change of signature there
   * shows up here.
   */
  clearHistoryView: TranscriptController['clearHistoryView']
  prepareForInitialization: TranscriptController['prepareForInitialization']
  markHistoryEmpty: TranscriptController['markHistoryEmpty']

  refreshCurrentSession: (botId?: string, sessionId?: string) => Promise<void>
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

  isTurnRuntimeOwned: (sessionId: string, turnId: string) => boolean
  /**
   * `createViewActivity` answers this for the selected bot only: for another bot it is false even
   * while a run of that bot goes on.
   */
  isSessionStreaming: (botId: string, sessionId: string) => boolean
  readonly streaming: ComputedRef<boolean>
  readonly streamingSessionId: ComputedRef<string | null>
  /** The same list while its content stays the same. */
  readonly streamingSessionIds: ComputedRef<readonly string[]>
  /**
   * In `createViewActivity` the `composerScope` counts only for a chat without a session. Left
   * out, it becomes the bot and view id joined by a colon, such as `bot:tab`. A chat with a
   * session is busy from the moment of sending, before any run is known.
   */
  isChatViewStreaming: (target?: ChatViewTargetInput, composerScope?: string) => boolean
  /**
   * Without a session `createViewActivity` answers false, so a draft is not reported as stopping.
   */
  isChatViewStopping: (target?: ChatViewTargetInput) => boolean
  /**
   * `createViewActivity` refuses while a reply streams, a send is pending or the session is still
   * tentative. It also refuses a hidden view as long as another view of the same bot is on screen,
   * since the hidden one can wait.
   */
  canRefreshIdleSession: (botId: string, sessionId: string) => boolean

  workspaceTargetSelectionFor: (target?: ChatViewTargetInput) => WorkspaceTargetSelection
  /**
   * The source travels with the id because it ranks the choice: by the order of `ChoiceSource`,
   * one from `session` gives way to one from `user`.
   */
  setWorkspaceTargetSelection: (
    target: ChatViewTargetInput | undefined,
    targetId: string,
    snapshot?: WorkspaceTargetSummary | null,
    source?: ChoiceSource,
  ) => void
  initializeWorkspaceTargetSelection: (
    target: ChatViewTargetInput | undefined,
    targetId: string,
    snapshot: WorkspaceTargetSummary | null,
    source: ChoiceSource,
  ) => void
  resetWorkspaceTargetSelection: (target?: ChatViewTargetInput) => void

  /**
   * The panel and the view have separate ids: `panelId` names the place on screen, while the
   * target names the conversation in it. Several panels can therefore show one view.
   */
  bindChatView: (panelId: string, target: ChatViewTargetInput, visible?: boolean) => ChatView
  setChatViewVisible: (panelId: string, visible: boolean) => void
  unbindChatView: (panelId: string, expectedBotId?: string) => void
  focusChatView: (viewId: string) => void
  promoteDraftChatView: (target: ChatViewTargetInput, sessionId: string) => ChatView
  releaseHiddenSessionView: (view: ChatView | undefined) => void
  releaseSessionRuntime: (botId: string, sessionId: string) => void
  recordUserSent: (botId: string, sessionId: string, viewId: string, wasDraft: boolean) => void
  /**
   * The hooks are built from the views and the views call the hooks, so one side has to come
   * later. Call this as soon as the hooks exist, because what happens before it does not reach
   * them.
   */
  configure: (hooks: ChatViewsHooks) => void
  reset: () => void
}

export function createChatViews(deps: ChatViewsDeps): ChatViews {
  return notBuiltYet('createChatViews', deps)
}
