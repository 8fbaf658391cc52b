/**
 * Checks every frame of the chat socket once, so that the code behind it can trust its shape. A frame of a followed run
 * that can't be read turns into a request for a fresh snapshot.
 */
import { isRecord, isText, parseJson, trimmedText } from '@/utils/records'
import type {
  ChatEventFrame,
  ChatServerFrame,
  ProgressAppend,
  ResumeTurn,
  RunOperation,
  RunPatch,
  RuntimeDelta,
  RuntimeFrame,
  RunView,
  SteerTurn,
  UIMessage,
  UITurn,
} from '../types'

type Wire = Record<string, unknown>

/** Reading a longer text would freeze the window. What a dropped delta held comes with the next snapshot. */
export const MAX_FRAME_LENGTH = 64 * 1024 * 1024

const EVENT_TYPES = new Set<string>([
  'run_accepted',
  'run_rejected',
  'error',
  'session_created',
  'model_preference_settled',
  'command_result',
  'command_error',
  'control_ack',
] satisfies ChatEventFrame['type'][])

const RUNTIME_TYPES = new Set<string>([
  'runtime_snapshot',
  'runtime_delta',
  'runtime_dropped',
] satisfies RuntimeFrame['type'][])

/** The frame that a message of the socket holds, or none for anything the client doesn't know. */
export function readServerFrame(data: unknown): ChatServerFrame | undefined {
  if (typeof data !== 'string' || data.length > MAX_FRAME_LENGTH) return undefined
  const frame = parseJson(data)
  if (!isRecord(frame)) return undefined
  const type = trimmedText(frame.type)
  if (EVENT_TYPES.has(type)) return readEvent({ ...frame, type }) as unknown as ChatEventFrame
  if (RUNTIME_TYPES.has(type)) return readRuntimeFrame(type as RuntimeFrame['type'], frame)
  return undefined
}

const TEXT_FIELDS = [
  'invocation_id',
  'run_id',
  'session_id',
  'turn_id',
  'workdir_id',
  'bot_id',
  'control_id',
  'control',
  'composer_scope',
  'action_id',
  'code',
  'fault',
  'request_id',
  'trace_id',
]

const RUN_ID_FIELDS = [
  'run_id',
  'invocation_id',
  'turn_id',
  'item_id',
  'tool_call_id',
  'replace_from_message_id',
]

/** Trims these fields, so that ids compare as they are from here on. One of the wrong kind counts as absent. */
function withTrimmed<Fields extends object>(fields: readonly string[], record: Fields): Fields {
  const trimmed = { ...record } as Wire
  for (const field of fields) {
    const value = trimmed[field]
    if (typeof value === 'string') trimmed[field] = value.trim()
    else delete trimmed[field]
  }
  return trimmed as Fields
}

const withIds = <Fields extends object>(record: Fields) => withTrimmed(RUN_ID_FIELDS, record)

function readEvent(fields: Wire): Wire {
  const frame = withTrimmed(TEXT_FIELDS, fields)
  if (!Number.isFinite(frame.turn_position)) delete frame.turn_position
  return frame
}

function readRuntimeFrame(type: RuntimeFrame['type'], frame: Wire): RuntimeFrame | undefined {
  const session_id = trimmedText(frame.session_id)
  if (!session_id) return undefined
  const dropped = { type: 'runtime_dropped', session_id } as const
  const epoch = typeof frame.epoch === 'string' ? frame.epoch : ''
  const { seq } = frame
  if (type === 'runtime_dropped' || !epoch.trim() || !isCount(seq)) return dropped

  if (type === 'runtime_delta') {
    const delta = readDelta(frame.delta)
    return delta ? { type, session_id, epoch, seq, delta } : dropped
  }
  if (!isRecord(frame.snapshot)) return dropped
  const run = frame.snapshot.current_run_view
  const current_run_view = run == null ? null : readRunView(run)
  if (current_run_view === undefined) return dropped
  return {
    type,
    session_id,
    epoch,
    seq,
    snapshot: { bot_id: trimmedText(frame.snapshot.bot_id), current_run_view },
  }
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

const readTurn = (value: unknown): UITurn | undefined =>
  isRecord(value) && isText(value.role) ? (withIds(value) as unknown as UITurn) : undefined

const readSteer = (value: unknown): SteerTurn | undefined =>
  isRecord(value) && isText(value.item_id) ? (withIds(value) as unknown as SteerTurn) : undefined

const readId = (value: unknown) => (isText(value) ? value.trim() : undefined)

function readBlock(value: unknown): UIMessage | undefined {
  if (!isRecord(value) || !isCount(value.id) || !isText(value.type)) return undefined
  if (value.type === 'tool') return withIds(value) as unknown as UIMessage
  const isTextual = value.type === 'text' || value.type === 'reasoning'
  if (!isTextual || isText(value.content)) return value as unknown as UIMessage
  return value.content == null ? ({ ...value, content: '' } as unknown as UIMessage) : undefined
}

const readEach = <Entry>(list: unknown, read: (value: unknown) => Entry | undefined): Entry[] =>
  Array.isArray(list) ? list.map(read).filter((entry) => entry !== undefined) : []

/** Reads a run; undefined without its id or status. A single entry that can't be read is left out. */
function readRunView(value: unknown): RunView | undefined {
  if (!isRecord(value) || !trimmedText(value.run_id) || !trimmedText(value.status)) return undefined
  return {
    ...(withIds(value) as unknown as RunView),
    messages: readEach(value.messages, readBlock),
    user_turns: readEach(value.user_turns, readTurn),
    steer_turns: readEach(value.steer_turns, readSteer),
    request_user_turn: readTurn(value.request_user_turn),
    operation: readOperation(value.operation),
    resume_turn: readResumeTurn(value.resume_turn),
  }
}

const readOperation = (value: unknown): RunOperation | undefined =>
  isRecord(value)
    ? { ...withIds(value), replacement_user_turn: readTurn(value.replacement_user_turn) }
    : undefined

const readResumeTurn = (value: unknown): ResumeTurn | undefined =>
  isRecord(value) ? { ...withIds(value), messages: readEach(value.messages, readBlock) } : undefined

const isRunPatch = (value: unknown): value is RunPatch =>
  isRecord(value) && (!('status' in value) || trimmedText(value.status) !== '')

const readProgress = (value: unknown): ProgressAppend | undefined =>
  isRecord(value) && isCount(value.id) ? (value as unknown as ProgressAppend) : undefined

const deltaLists = {
  user_turn_upserts: readTurn,
  steer_turn_upserts: readSteer,
  steer_turn_removals: readId,
  message_appends: readBlock,
  progress_appends: readProgress,
  message_upserts: readBlock,
}

/** Reads a delta; undefined when any part can't be read, since the rest would leave a reply with a hole in it. */
function readDelta(value: unknown): RuntimeDelta | undefined {
  if (!isRecord(value)) return undefined
  const delta: RuntimeDelta = {}
  if (value.current_run_view != null) {
    delta.current_run_view = readRunView(value.current_run_view)
    if (!delta.current_run_view) return undefined
  }
  if (value.run != null) {
    if (!isRunPatch(value.run)) return undefined
    delta.run = withIds(value.run)
  }
  if (value.reset_messages === true) delta.reset_messages = true
  for (const [field, read] of Object.entries(deltaLists)) {
    const list = value[field]
    if (list == null) continue
    const entries = readEach<unknown>(list, read)
    if (!Array.isArray(list) || entries.length < list.length) return undefined
    Object.assign(delta, { [field]: entries })
  }
  return delta
}
