/** The streamed request that creates a bot, and what its events add up to. */
import {
  type BotCreateRequest,
  type BotCreateStreamEvent,
  type BotRecord,
  type ContainerLayerStatus,
  postBots,
} from '@tavro/sdk'
import { apiErrorCorrelation, type CorrelationIds } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { openJsonSseStream } from '@/lib/json-sse'
import { asRecord, firstText, isRecord } from '@/utils/records'
import { containerLayerProgressPercent, isContainerCreateStreamEvent } from './container-stream-events'

const STREAM_FAILED = 'Bot create stream failed'

export interface BotCreateProgress {
  phase: 'pulling' | 'creating' | 'restoring' | 'complete' | 'error'
  image?: string
  layers?: ContainerLayerStatus[]
  error?: string
}

/** A `setupError` without an `errorCode` means that the stream was lost: the server may still be at work. */
export interface BotCreateProgressState {
  bot?: BotRecord
  progress?: BotCreateProgress
  setupError?: string
  errorDetails?: CorrelationIds
  errorCode?: string
}

export function isBotCreateStreamEvent(value: unknown): value is BotCreateStreamEvent {
  const { type, bot } = asRecord(value)
  // The two events that bring a bot pass only with an object in `bot`, since the reducer copies it
  // into the state unchecked. Other types are judged by the container check.
  return type === 'bot_created' || type === 'ready' ? isRecord(bot) : isContainerCreateStreamEvent(value)
}

interface BotStreamOptions {
  body: BotCreateRequest
  headers?: Record<string, string>
  signal?: AbortSignal
}

export const postBotsStream = ({ body, headers, signal }: BotStreamOptions) =>
  openJsonSseStream({
    // The stream's own headers are spread last, so they win over a caller's header of the same
    // name.
    open: (options) => postBots({ ...options, body, headers: { ...headers, ...options.headers } }),
    isEvent: isBotCreateStreamEvent,
    invalidEventMessage: 'Invalid bot create stream event',
    failureMessage: STREAM_FAILED,
    signal,
  })

export const botCreateProgressPercent = (progress?: BotCreateProgress) =>
  containerLayerProgressPercent(progress?.layers)

/**
 * Returns a new state and leaves the old one as it was. `progress` is replaced as a whole, so what
 * a later phase still needs has to be carried over by hand.
 */
export function reduceBotCreateProgressEvent(
  state: BotCreateProgressState,
  event: BotCreateStreamEvent,
): BotCreateProgressState {
  switch (event.type) {
    case 'bot_created':
    case 'ready':
      return { ...state, bot: event.bot }
    case 'pulling':
      return { ...state, progress: { phase: 'pulling', image: event.image } }
    case 'pull_progress':
      // The image is taken from the state, since this step copies only the layers from its event.
      return { ...state, progress: { phase: 'pulling', image: state.progress?.image, layers: event.layers } }
    case 'pull_skipped':
    case 'pull_delegated':
      return {
        ...state,
        progress: event.image === 'local' ? { phase: 'creating' } : { phase: 'pulling', image: event.image },
      }
    case 'error':
      // The code is added on top of `failed`, which does not set one. It marks a failure that the
      // server itself reported.
      return { ...failed(state, resolveApiErrorMessage(event, event.message), event), errorCode: event.code }
    default:
      // The remaining event types double as phase names. A new type needs its own case or a phase
      // of the same name, or this line will not compile.
      return { ...state, progress: { phase: event.type } }
  }
}

const failed = (state: BotCreateProgressState, error: string, cause: unknown): BotCreateProgressState => ({
  ...state,
  setupError: error,
  errorDetails: apiErrorCorrelation(cause),
  progress: { phase: 'error', error },
})

interface CollectOptions {
  initialState?: BotCreateProgressState
  onEvent?: (event: BotCreateStreamEvent) => void
  onState?: (state: BotCreateProgressState) => void
}

/** Reads a stream to its end. It throws only while no bot is known: afterwards there is something to resume. */
export async function collectBotCreateProgressStream(
  stream: AsyncIterable<BotCreateStreamEvent>,
  { initialState = {}, onEvent, onState }: CollectOptions = {},
): Promise<BotCreateProgressState> {
  let state = initialState
  let isReady = false
  try {
    for await (const event of stream) {
      // The callbacks run inside the `try`, so an error thrown by one is treated like a failure of
      // the stream.
      onEvent?.(event)
      if (event.type === 'ready') isReady = true
      state = reduceBotCreateProgressEvent(state, event)
      onState?.(state)
    }
  } catch (error) {
    // With no bot there is nothing to resume, so the error goes to the caller. A bot in
    // `initialState` counts as known from the start.
    if (!state.bot) throw error
    // After `ready` the setup is finished, so a stream that breaks then is no failure.
    if (isReady) return state
    state = failed(state, firstText(asRecord(error).message, error, STREAM_FAILED), error)
    onState?.(state)
  }
  return state
}
