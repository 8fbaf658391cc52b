import { shallowReactive } from 'vue'
import type { ChatAssistantTurn, ModelPreferenceSettledFrame } from '../types'

/** A send, retry or edit whose run has not ended yet. */
export interface AssistantStream {
  readonly invocationId: string
  runId: string
  readonly assistantTurn: ChatAssistantTurn
  /** The send is a retry or an edit. */
  readonly replacesTurn: boolean
  readonly botId: string
  /** Empty until the server has created the session of a new chat. */
  sessionId: string
  readonly composerScope: string
  readonly viewId: string
  /** A stop was asked for, and its outcome is awaited. */
  stopping: boolean
  /** The server has answered the message as a command, so there may be no run. */
  isAnswered: boolean
  /** The message has not gone out yet: the session of its external agent is being made. */
  isUnsent: boolean
  onModelPreferenceSettled?: () => void
  /** Called when the send begins to wait for the outcome of a stop. */
  readonly onStopAwaited?: () => void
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
  onStopAwaited?: () => void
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
  /** Returns the id of the run to stop; empty when the stop has to wait until the run is known. */
  requestAbort: (invocationId: string) => string
  markStopping: (invocationId: string) => boolean
  clearStopping: (invocationId: string) => void
  /** The stop isn't over with its run: until the outcome is known, the session counts as stopping. */
  whileStopping: <Outcome>(
    session: Pick<AssistantStream, 'botId' | 'sessionId'>,
    outcome: Promise<Outcome>,
  ) => Promise<Outcome>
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

interface PendingStream extends AssistantStream {
  resolve: () => void
  reject: (failure: Error) => void
}

/**
 * Holds every send until its run has ended. What it knows of an invocation outlives the wait: the sender reads it
 * afterwards, and a run that is accepted late may still have to be stopped.
 */
export function createAssistantStreamRegistry({
  finishAssistantTurn,
}: AssistantStreamRegistryDeps): AssistantStreamRegistry {
  const streams = shallowReactive(new Map<string, PendingStream>())
  const invocationByRun = new Map<string, string>()
  const runByInvocation = new Map<string, string>()
  /** Stops that wait for their run to be known. */
  const abortRequests = new Map<string, { botId: string; sessionId: string }>()
  const createdSessions = new Map<string, string>()
  /** The sessions of stopped messages whose run is over, but whose outcome is not known yet. */
  const settling = shallowReactive(new Set<Pick<AssistantStream, 'botId' | 'sessionId'>>())

  const streamOf = (invocationId: string) => streams.get(invocationId)

  function take(invocationId: string): PendingStream | undefined {
    const stream = streamOf(invocationId)
    if (!stream) return undefined
    streams.delete(stream.invocationId)
    const { assistantTurn } = stream
    const isShared = [...streams.values()].some((other) => other.assistantTurn === assistantTurn)
    if (!isShared) finishAssistantTurn(assistantTurn)
    return stream
  }

  const rejectAssistantStream = (invocationId: string, failure: Error) => take(invocationId)?.reject(failure)
  const resolveAssistantStream = (invocationId: string) => take(invocationId)?.resolve()

  function activeUnboundInvocationIds(botId: string, composerScope?: string) {
    return [...streams.values()]
      .filter((stream) => stream.botId === botId && !stream.sessionId)
      .filter((stream) => !composerScope || stream.composerScope === composerScope)
      .map(({ invocationId }) => invocationId)
  }

  function assistantStreamsForSession(botId: string, sessionId: string) {
    if (!botId || !sessionId) return []
    return [...streams.values()].filter((stream) => stream.botId === botId && stream.sessionId === sessionId)
  }

  return {
    async trackAssistantStream(options) {
      const { invocationId } = options
      if (!invocationId) throw new Error('invocation_id is required')
      if (streams.has(invocationId)) throw new Error(`invocation_id ${invocationId} is already active`)
      await new Promise<void>((resolve, reject) => {
        const stream: PendingStream = {
          invocationId,
          runId: '',
          assistantTurn: options.assistantTurn,
          replacesTurn: options.replacesTurn === true,
          botId: options.botId,
          sessionId: options.sessionId,
          composerScope: options.composerScope || 'chat',
          viewId: options.viewId || 'chat',
          stopping: false,
          isAnswered: false,
          isUnsent: false,
          onModelPreferenceSettled: options.onModelPreferenceSettled,
          onStopAwaited: options.onStopAwaited,
          resolve,
          reject,
        }
        streams.set(invocationId, shallowReactive(stream))
      })
    },

    bindRunId(invocationId, runId, turnId) {
      if (!invocationId || !runId || !turnId) return undefined
      const stream = streams.get(invocationId)
      if (stream) {
        stream.runId ||= runId
        stream.assistantTurn.turnId = turnId
        stream.assistantTurn.runtimeRunId = runId
        invocationByRun.set(runId, invocationId)
        runByInvocation.set(invocationId, runId)
      }
      const abortRequest = abortRequests.get(invocationId)
      abortRequests.delete(invocationId)
      return {
        invocationId,
        runId,
        botId: stream?.botId || abortRequest?.botId || '',
        sessionId: stream?.sessionId || abortRequest?.sessionId || '',
        abortRequested: abortRequest !== undefined,
      }
    },

    settleModelPreference(frame) {
      const stream = streamOf(frame.invocation_id ?? '')
      if (!stream?.runId || frame.run_id !== stream.runId) return
      if ((frame.session_id ?? '') !== stream.sessionId) return
      const notify = stream.onModelPreferenceSettled
      stream.onModelPreferenceSettled = undefined
      notify?.()
    },

    recordCreatedSession(invocationId, reported) {
      if (!invocationId || !reported) return ''
      const stream = streams.get(invocationId)
      // A message creates one session. If it went out twice, the first answer counts.
      const session = createdSessions.get(invocationId) || stream?.sessionId || reported
      if (stream) stream.sessionId ||= session
      createdSessions.set(invocationId, session)
      return session
    },

    createdSessionIdForInvocation: (invocationId) => createdSessions.get(invocationId) ?? '',
    forgetCreatedSession: (invocationId) => void createdSessions.delete(invocationId),

    requestAbort(invocationId) {
      const run = runByInvocation.get(invocationId) ?? ''
      if (!invocationId || run) return run
      const { botId = '', sessionId = '' } = streams.get(invocationId) ?? {}
      abortRequests.set(invocationId, { botId, sessionId })
      return ''
    },

    markStopping(invocationId) {
      const stream = streamOf(invocationId)
      if (!stream || stream.stopping) return false
      stream.stopping = true
      stream.onStopAwaited?.()
      return true
    },

    clearStopping(invocationId) {
      const stream = streamOf(invocationId)
      if (stream) stream.stopping = false
    },

    async whileStopping(session, outcome) {
      settling.add(session)
      return outcome.finally(() => settling.delete(session))
    },

    getAssistantStream: streamOf,
    resolveAssistantStream,
    rejectAssistantStream,
    discardAssistantStream: resolveAssistantStream,

    rejectAllStreams(failure, beforeReject) {
      for (const invocationId of streams.keys()) {
        beforeReject?.(invocationId)
        rejectAssistantStream(invocationId, failure)
      }
    },

    activeUnboundInvocationIds,
    assistantStreamsForSession,
    isUnboundComposerStreaming: (botId, composerScope) =>
      activeUnboundInvocationIds(botId, composerScope).length > 0,
    isSessionStopping: (botId, sessionId) =>
      assistantStreamsForSession(botId, sessionId).some(({ stopping }) => stopping) ||
      [...settling].some((each) => each.botId === botId && each.sessionId === sessionId),

    invocationIdForEvent: ({ run_id = '', invocation_id }) =>
      invocationByRun.get(run_id) || invocation_id || run_id,

    clearStreamHistory() {
      for (const history of [invocationByRun, runByInvocation, abortRequests, createdSessions])
        history.clear()
    },
  }
}
