/*
 * Types the controller that joins history, decisions and queries over one message array, and adds
 * loading, optimistic turns and live run output. Its dependencies fix the bot and session and
 * supply the fetches. Some methods name a bot and session along with the turn, others act on the
 * view alone.
 */
import type { ComputedRef, Ref } from 'vue'
import type { BackgroundTaskTracker } from './background-tasks'
import type { FsChangeBeacon } from './fs-beacon'
import { notBuiltYet } from './not-built-yet'
import type { TranscriptDecisions } from './transcript-decisions'
import type { TranscriptHistory } from './transcript-history'
import type { TranscriptQueries } from './transcript-queries'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ChatUserTurn,
  LocatedMessages,
  OutgoingAttachment,
  ReportApiError,
  RuntimeTranscript,
  UIMessage,
  UITurn,
} from './types'

/** Read when a history fetch starts, and handed back once its page was applied. */
export type HistoryRefreshToken = number

export type FetchMessages = (
  botId: string,
  sessionId: string,
  options?: { limit?: number; beforeMessageId?: string },
) => Promise<UITurn[]>

export type LocateMessage = (
  botId: string,
  sessionId: string,
  externalMessageId: string,
  before?: number,
  after?: number,
) => Promise<LocatedMessages>

export interface TranscriptDeps extends Pick<
  BackgroundTaskTracker,
  'rememberBackgroundTask' | 'applyPendingBackgroundEventsToTool'
> {
  /** Fixed for the transcript's life; a draft has no session. */
  currentBotId: string
  /**
   * Null for a draft, while the methods below take a session id as a plain string.
   */
  sessionId: string | null
  bumpFsChangedAtIfFsMutation: FsChangeBeacon['bumpFsChangedAtIfFsMutation']
  fetchMessages: FetchMessages
  locateMessage: LocateMessage
  /**
   * Needs both ids, unlike the check of the same name that history takes.
   */
  isTurnRuntimeOwned: (sessionId: string, turnId: string) => boolean
  historyRefreshToken: () => HistoryRefreshToken
  reportApiError: ReportApiError
}

/**
 * The time and the token may both be undefined, so a hook has to cope without them.
 */
export type RefreshAppliedHook = (
  sessionId: string,
  newestTurnAt: string | undefined,
  token: HistoryRefreshToken | undefined,
) => void

/** Waits until live state has arrived, then calls the function that applies the page. */
export type CommitInitialHistory = (applyHistory: () => void) => Promise<void>

/** The turns that one chat view shows, and everything that changes them. */
export interface TranscriptController extends TranscriptHistory, TranscriptDecisions, TranscriptQueries {
  /**
   * `readonly` guards the property, not the array: a holder can still change its contents, so the
   * array must be treated as shared.
   */
  readonly messages: ChatMessage[]
  /** The turns, or none while a masked first load runs. */
  readonly visibleMessages: ComputedRef<readonly ChatMessage[]>
  readonly loadingMessages: Readonly<Ref<boolean>>
  readonly loadingOlder: Readonly<Ref<boolean>>
  readonly hasMoreOlder: Readonly<Ref<boolean>>
  /**
   * The three flags above are readonly to holders; this one is a plain `Ref` and can be written
   * from outside.
   */
  readonly hasLoadedOlder: Ref<boolean>
  setRefreshAppliedHook: (hook: RefreshAppliedHook) => void

  /**
   * `settleStoppedSend` awaits this before it looks at the assistant turn's messages, so the
   * promise must not resolve until the history has been applied.
   */
  refreshCurrentSession: (botId?: string, sessionId?: string, afterHistory?: () => void) => Promise<void>
  /**
   * The page is applied through `commitInitialHistory`, which is given the applying function and
   * decides when to call it.
   */
  loadInitialMessages: (
    botId: string,
    sessionId: string,
    commitInitialHistory: CommitInitialHistory,
    options?: { mask?: boolean; onError?: (failure: unknown) => void },
  ) => Promise<void>
  /** Answers how many turns were added. */
  loadOlderMessages: () => Promise<number>
  /**
   * Returns a promise, so it may fetch; `findMessageIdByExternalId` answers at once and can only
   * go by what is already held.
   */
  locateMessageByExternalId: (externalMessageId: string) => Promise<string | undefined>
  findMessageIdByExternalId: (externalMessageId: string) => string | undefined
  /**
   * Hands back the stored turns themselves. `settleStoppedSend` relies on that to tell whether the
   * server kept a message, whatever the view shows.
   */
  fetchSessionWindow: (botId: string, sessionId: string) => Promise<UITurn[]>
  replaceHistoryView: (turns: readonly UITurn[], sessionId: string) => void
  clearHistoryView: (options?: { hasMoreOlder?: boolean }) => void
  prepareForInitialization: () => void
  markHistoryEmpty: () => void
  resetUserScope: () => void

  isActiveSessionTarget: (botId: string, sessionId: string) => boolean
  appendTurnToSession: (botId: string, sessionId: string, turn: ChatMessage) => void
  appendToView: (...turns: ChatMessage[]) => void
  prependToView: (...turns: ChatMessage[]) => void
  removeFromView: (turn: ChatMessage) => void
  /**
   * `undoStoppedSend` calls this for the assistant turn first and then for the user turn, if there
   * is one.
   */
  removeTurnFromSession: (botId: string, sessionId: string, turn: ChatMessage) => void
  reattachTurnToSession: (botId: string, sessionId: string, turn: ChatMessage) => void
  /**
   * `replacements` may be empty or hold several turns, so the tail can change in length.
   */
  replaceTailFromTurn: (turn: ChatMessage, replacements: readonly ChatMessage[]) => ChatMessage[]
  /**
   * The user turn may be undefined, as it is for a send that activated skills.
   */
  restoreTailFromOptimistic: (
    botId: string,
    sessionId: string,
    userTurn: ChatUserTurn | undefined,
    assistantTurn: ChatAssistantTurn,
    replacedTurns: readonly ChatMessage[],
  ) => void

  createOptimisticUserTurn: (
    text: string,
    attachments?: readonly OutgoingAttachment[],
    invocationId?: string,
  ) => ChatUserTurn
  createOptimisticAssistantTurn: (invocationId?: string) => ChatAssistantTurn
  /**
   * Links the invocation id, which an optimistic turn can be given when it is made, to the turn
   * and run ids of its run.
   */
  bindRuntimeTurn: (invocationId: string, turnId: string, runId: string, turnPosition?: number) => void
  /** False: the history has to be fetched again before these turns have a place. */
  applyRuntimeTranscript: (slice: RuntimeTranscript) => boolean
  upsertAssistantUIMessage: (turn: ChatAssistantTurn, block: UIMessage) => void
  hasVisibleAssistantBlocks: (turn: ChatAssistantTurn) => boolean
  finishAssistantTurn: (turn: ChatAssistantTurn) => void
  /**
   * Takes an `Error`, not an unknown value, so a caught value has to be converted first.
   */
  finalizeStreamFailure: (
    turn: ChatAssistantTurn,
    botId: string,
    sessionId: string,
    failure: Error,
    keepTurn?: boolean,
  ) => void
  /**
   * Goes by turn id, so the caller needs no turn object, unlike with `removeFromView`.
   */
  removeRuntimeTurn: (turnId: string) => void
}

export function createTranscriptController(deps: TranscriptDeps): TranscriptController {
  return notBuiltYet('createTranscriptController', deps)
}
