import { notBuiltYet } from './not-built-yet'
import type { ChatAssistantTurn, ModelPreferenceSettledFrame } from './types'

/** A send, retry or edit whose run has not ended yet. */
export interface AssistantStream {
  readonly invocationId: string
  runId: string
  readonly assistantTurn: ChatAssistantTurn
  /** A retry or an edit. */
  readonly replacesTurn: boolean
  readonly botId: string
  /** Empty until the server made the session of a new chat. */
  sessionId: string
  readonly composerScope: string
  readonly viewId: string
  /** A stop was asked for, and its outcome is awaited. */
  stopping: boolean
  onModelPreferenceSettled?: () => void
}

export interface TrackAssistantStreamOptions {
  invocationId: string
  assistantTurn: ChatAssistantTurn
  replacesTurn?: boolean
  botId: string
  sessionId: string
  composerScope?: string
  viewId?: string
  onModelPreferenceSettled?: () => void
}

/** What is known of an invocation whose run the server accepted. */
export interface AcceptedRun {
  invocationId: string
  runId: string
  botId: string
  sessionId: string
  /** A stop was asked for before the run was known. */
  abortRequested: boolean
}

export interface AssistantStreamRegistry {
  /** Settles when the run has ended, or when the record is dropped. */
  trackAssistantStream: (options: TrackAssistantStreamOptions) => Promise<void>
  bindRunId: (invocationId: string, runId: string, turnId: string) => AcceptedRun | undefined
  settleModelPreference: (frame: ModelPreferenceSettledFrame) => void
  recordCreatedSession: (invocationId: string, sessionId: string) => string
  createdSessionIdForInvocation: (invocationId: string) => string
  forgetCreatedSession: (invocationId: string) => void
  /** The run to stop; the empty text when the stop has to wait until the run is known. */
  requestAbort: (invocationId: string) => string
  markStopping: (invocationId: string) => boolean
  clearStopping: (invocationId: string) => void
  takeStopRequest: (invocationId: string) => boolean
  getAssistantStream: (invocationId: string) => AssistantStream | undefined
  resolveAssistantStream: (invocationId: string) => void
  rejectAssistantStream: (invocationId: string, failure: Error) => void
  discardAssistantStream: (invocationId: string) => void
  rejectAllStreams: (failure: Error, beforeReject?: (invocationId: string) => void) => void
  activeUnboundInvocationIds: (botId: string, composerScope?: string) => string[]
  assistantStreamsForSession: (botId: string, sessionId: string) => AssistantStream[]
  isUnboundComposerStreaming: (botId: string, composerScope?: string) => boolean
  isSessionStopping: (botId: string, sessionId: string) => boolean
  invocationIdForEvent: (event: { run_id?: string; invocation_id?: string }) => string
  clearStreamHistory: () => void
}

export interface AssistantStreamRegistryDeps {
  /** Ends the turn's streaming in whichever transcript holds it. */
  finishAssistantTurn: (turn: ChatAssistantTurn) => void
}

export function createAssistantStreamRegistry(deps: AssistantStreamRegistryDeps): AssistantStreamRegistry {
  return notBuiltYet('createAssistantStreamRegistry', deps)
}
