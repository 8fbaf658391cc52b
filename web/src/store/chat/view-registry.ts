/*
 * Sets out the terms on which chat views are kept, found and tied to panels. A view can be reached
 * by a full target, by its session, by its draft or by a panel that shows it. Panel changes report
 * which view came on screen and which left it, so that the caller can start or stop what depends
 * on that. What the views need from outside, such as history pages and error reports, comes in
 * through the deps.
 */
import { notBuiltYet } from './not-built-yet'
import type { TranscriptDeps } from './transcript'
import type { ChatMessage, ChatView, ChatViewTarget } from './types'

/**
 * Picked from `TranscriptDeps` rather than written again, so a changed signature there reaches
 * this type as well.
 */
export interface ChatViewRegistryDeps extends Pick<
  TranscriptDeps,
  | 'rememberBackgroundTask'
  | 'applyPendingBackgroundEventsToTool'
  | 'bumpFsChangedAtIfFsMutation'
  | 'fetchMessages'
  | 'locateMessage'
  | 'isTurnRuntimeOwned'
  | 'reportApiError'
> {
  /** How many hidden session views are kept: 12 unless told otherwise. */
  cacheLimit?: number
  isSessionStreaming?: (botId: string, sessionId: string) => boolean
  onRefreshApplied?: (view: ChatView, sessionId: string, newestTurnAt: string | undefined) => void
  onEvict?: (view: ChatView) => void
}

/**
 * Both fields can be set by one change: a panel moves from session a, which no other panel shows,
 * to session b, which was hidden until then.
 */
export interface PanelBindingChange {
  view: ChatView
  /** It gained its first visible panel. */
  activatedSession: ChatView | null
  /** It lost its last visible panel. */
  deactivatedSession: ChatView | null
}

/**
 * Targets are complete here, unlike those of `ChatViews`: the bot, the view and the session (or
 * null) must be settled before the call.
 */
export interface ChatViewRegistry {
  get: (target: ChatViewTarget) => ChatView | undefined
  getOrCreate: (target: ChatViewTarget) => ChatView
  getSession: (botId: string, sessionId: string) => ChatView | undefined
  /**
   * A draft has no session id yet, so the view that shows it takes the place of one.
   */
  getDraft: (botId: string, viewId: string) => ChatView | undefined
  getPanel: (panelId: string) => ChatView | undefined
  visibleSessionIds: (botId: string) => string[]
  bindPanel: (panelId: string, target: ChatViewTarget, visible: boolean) => PanelBindingChange
  setPanelVisible: (panelId: string, visible: boolean) => PanelBindingChange | undefined
  /** The session view that lost its last visible panel through this, if any. */
  unbindPanel: (panelId: string, expectedBotId?: string) => ChatView | undefined
  promoteDraft: (botId: string, viewId: string, sessionId: string) => ChatView
  removeSession: (botId: string, sessionId: string) => void
  markSessionStale: (botId: string, sessionId: string) => void
  markAllSessionsStale: (botId: string) => void
  isActivityStreamCovered: (botId: string) => boolean
  setActivityStreamCoverage: (botId: string, covered: boolean) => void
  prune: () => void
  resetBot: (botId: string) => void
  resetAll: () => void
  entries: () => ChatView[]
}

export function createChatViewRegistry(deps: ChatViewRegistryDeps): ChatViewRegistry {
  return notBuiltYet('createChatViewRegistry', deps)
}

export function chatSessionViewKey(botId: string, sessionId: string): string {
  return notBuiltYet('chatSessionViewKey', botId, sessionId)
}

export function chatDraftViewKey(botId: string, viewId: string): string {
  return notBuiltYet('chatDraftViewKey', botId, viewId)
}

export function chatViewKey(target: ChatViewTarget): string {
  return notBuiltYet('chatViewKey', target)
}

/** Some approval or question of these turns still waits for this person. */
export function hasPendingInteraction(turns: readonly ChatMessage[]): boolean {
  return notBuiltYet('hasPendingInteraction', turns)
}
