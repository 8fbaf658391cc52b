/**
 * The records that the chat core shares. Fields in snake case are the server's; those in camel case are ours.
 *
 * Blocks and turns that come from the server are never edited: a change makes a new object, and whatever kept
 * its identity is unchanged. That is how a screen knows what it need not draw again.
 */
import type { Ref, ShallowRef } from 'vue'
import type { Generation } from '@/utils/generation'
import type { OutgoingAttachment } from './wire/frame-types'
import type { SessionSummary } from './wire/session-types'
import type { RequestedSkill } from './wire/turn-types'

export type { CommandErrorEvent, CommandEvent, CommandResult, CommandResultItem } from '@tavro/sdk'
export type * from './wire/turn-types'
export type * from './wire/run-types'
export type * from './wire/frame-types'
export type * from './wire/session-types'

/** The address of one chat: a session, or without one the draft that a view shows. */
export interface ChatViewTarget {
  botId: string
  sessionId: string | null
  viewId: string
}

/**
 * A target as callers name it. What they leave out comes from the window's selection and its focused view;
 * a `sessionId` that is there but empty asks for the draft.
 */
export type ChatViewTargetInput = Partial<ChatViewTarget>

/** What a window is working with. `sessionId` null means that it shows a draft. Only `selection-writer.ts` writes it. */
export interface ChatSelection {
  currentBotId: Ref<string | null>
  readonly sessionId: Readonly<Ref<string | null>>
}

/** The selection as the window keeps it over a reload. */
export interface StoredSelection {
  currentBotId: Ref<string | null>
  sessionId: Ref<string | null>
}

/** Advances at each sign-out and team change: an answer asked for before that is dropped. */
export type UserScopeGeneration = Pick<Generation, 'begin'>

/** Where the composer's model and effort, or the workspace target, came from. The later ones win. */
export type ChoiceSource = 'unset' | 'default' | 'session' | 'user'

export interface WorkspaceTargetSummary {
  target_id: string
  kind?: string
  name?: string
}

export interface WorkspaceTargetSelection {
  targetId: string
  snapshot: WorkspaceTargetSummary | null
  source: ChoiceSource
}

/** A reactive record that is replaced at each occurrence, so that two equal ones in a row are both seen. */
export type Signal<Record> = Readonly<ShallowRef<(Record & { seq: number }) | null>>

export interface CommandScope {
  botId?: string
  sessionId?: string
  composerScope?: string
}

export interface QuickActionOptions {
  invocationId?: string
  composerScope?: string
  sessionId?: string
  skillActivationAllowed?: boolean
  modeId?: string
}

/** "startup": the run never began, so the input goes back to the composer. "stream": the message is sent. */
export type FailureStage = 'startup' | 'stream'

export interface RunOptions {
  target?: ChatViewTargetInput
  modelId?: string
  reasoningEffort?: string
  workspaceTargetId?: string
  onModelPreferenceSettled?: () => void
}

export interface EditOptions extends RunOptions {
  /** Offers the text of a refused or stopped edit to its editor. If that returns false, a composer gets the text. */
  reopenEditor?: () => boolean
}

export interface SendMessageOptions extends RunOptions {
  composerScope?: string
  requestedSkills?: readonly RequestedSkill[]
  /** If false, the input of a send that fails to start is not kept. */
  restoreDraftOnFailure?: boolean
  onBeforeMessageSend?: () => void
  onBeforeTurnAppend?: (target: ChatViewTarget) => void
  onTurnAppendAborted?: () => void
  /** The server has kept the message, although its person has stopped it and has the text back. */
  onStoppedTooLate?: () => void
}

export interface SendMessageResult {
  ok: boolean
  stage?: FailureStage
  error?: string
  errorCode?: string
  requestId?: string
  traceId?: string
  restoreInput?: string
  restoreAttachments?: OutgoingAttachment[]
  restoreRequestedSkills?: RequestedSkill[]
  composerScope?: string
  /**
   * The input waits for its composer in the store. Don't restore it from here too, or it is doubled.
   */
  isInputRemembered?: boolean
  /** The message reached the server and its run ended normally. */
  messageSent?: boolean
}

export interface FsChangeEvent {
  at: number
  path: string
  kind: 'write' | 'edit'
  toolCallId: string
  sessionId: string
  writeContent?: string
  editOldText?: string
  editNewText?: string
}

/** The part of the unread store that the chat core uses. */
export interface UnreadSessions {
  markRead: (sessionId: string) => unknown
  markAnswered: (sessionId: string, at?: string) => void
  remove: (sessionId: string) => void
  takeTitles: (sessions: readonly SessionSummary[]) => void
}

/** Shows a failure as a toast, with the given text when it has none of its own. */
export type ReportApiError = (failure: unknown, fallback: string) => void
