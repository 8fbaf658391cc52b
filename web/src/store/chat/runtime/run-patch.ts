/**
 * Applies the changes of a followed run. The functions change none of their arguments: the result shares every part
 * that stayed the same, so that a change costs as little at the end of a long reply as at its start.
 */
import type {
  ChatAttachment,
  MessageAppend,
  ProgressAppend,
  RunPatch,
  RuntimeDelta,
  RunView,
  SteerTurn,
  UIMessage,
  UITurn,
} from '../types'

/**
 * Copies one level only: an object nested in an entry stays shared, which is why a question's
 * options get a `copyAll` of their own below.
 */
const copyAll = <Entry extends object>(entries: readonly Entry[]): Entry[] =>
  entries.map((entry) => ({ ...entry }))

/** An independent copy, down to the questions and attachments. */
export function cloneUIMessage<Block extends UIMessage>(block: Block): Block
export function cloneUIMessage(block: UIMessage): UIMessage {
  if (block.type === 'attachments') return { ...block, attachments: copyAll(block.attachments ?? []) }
  if (block.type !== 'tool') return { ...block }
  const copy = { ...block }
  if (block.progress) copy.progress = [...block.progress]
  if (block.approval) copy.approval = { ...block.approval }
  if (block.execution_location) copy.execution_location = { ...block.execution_location }
  if (block.background_task) copy.background_task = { ...block.background_task }
  if (block.user_input) {
    const questions = block.user_input.questions?.map((question) => ({
      ...question,
      ...(question.options && { options: copyAll(question.options) }),
    }))
    copy.user_input = { ...block.user_input, ...(questions && { questions }) }
  }
  return copy
}

function cloneTurn(turn: UITurn): UITurn {
  const copy = { ...turn }
  if (turn.attachments) copy.attachments = copyAll<ChatAttachment>(turn.attachments)
  if (turn.reply) copy.reply = { ...turn.reply }
  if (turn.forward) copy.forward = { ...turn.forward }
  return copy
}

/** An independent copy of a run that a frame brought. */
export function cloneRunView(run: RunView): RunView {
  const copy: RunView = { ...run, messages: (run.messages ?? []).map(cloneUIMessage) }
  if (run.user_turns) copy.user_turns = run.user_turns.map(cloneTurn)
  if (run.steer_turns) copy.steer_turns = copyAll<SteerTurn>(run.steer_turns)
  if (run.request_user_turn) copy.request_user_turn = cloneTurn(run.request_user_turn)
  if (run.operation) {
    copy.operation = { ...run.operation }
    const { replacement_user_turn: replacement } = run.operation
    if (replacement) copy.operation.replacement_user_turn = cloneTurn(replacement)
  }
  return copy
}

const NO_TURNS: readonly UITurn[] = []

/**
 * A filled `user_turns` wins; an empty or missing one falls back to the request, then to the
 * operation's replacement turn. `applyRunPatch` stores the result as `user_turns`, so a fallback
 * found once is kept there from then on.
 */
export function userTurnsForRun(run: RunView): readonly UITurn[] {
  if (run.user_turns?.length) return run.user_turns
  const request = run.request_user_turn ?? run.operation?.replacement_user_turn
  return request ? [request] : NO_TURNS
}

/** Returns the run after a change; null while there is none to change. */
export function applyRunPatch(run: RunView | null, delta: RuntimeDelta): RunView | null {
  // A full view in the delta takes the place of the known run, and the rest of the same delta is
  // then applied on top of it. Without a known run, only such a view gives a result.
  const base = delta.current_run_view ? cloneRunView(delta.current_run_view) : run
  if (!base) return null
  const next: RunView = { ...base, messages: changedBlocks(base.messages, delta) }
  // Starts from the fallback and not from `user_turns` itself: with request `a` and an upsert of
  // `b` the run gets `[a, b]`. A list of only `b` would hide the request, since a filled list ends
  // the fallback.
  const userTurns = upserted(userTurnsForRun(base), delta.user_turn_upserts, 'turn_id', cloneTurn)
  const steerTurns = upserted(base.steer_turns ?? [], delta.steer_turn_upserts, 'item_id', copyOf)
  next.user_turns = userTurns
  // Removals come after the upserts, so an item named in both is gone.
  next.steer_turns = withoutItems(steerTurns, delta.steer_turn_removals)
  // A patch meant for another run is ignored. Writing into `next` is fine, as it is a fresh object
  // that no caller holds yet.
  if (delta.run && delta.run.run_id === base.run_id) patchRun(next, delta.run)
  return next
}

const copyOf = <Entry extends object>(entry: Entry): Entry => ({ ...entry })

const PATCHED_FIELDS = [
  'status',
  'error_code',
  'request_id',
  'trace_id',
  'updated_at',
  'owner_lease_expires_at',
] as const

function patchRun(run: RunView, patch: RunPatch) {
  for (const field of PATCHED_FIELDS) {
    // Only undefined means "unchanged"; a null or an empty string in the patch is written to the
    // run.
    if (patch[field] !== undefined) Object.assign(run, { [field]: patch[field] })
  }
  // Clearing wins when a patch also brings a new retry.
  if (patch.clear_retry) delete run.retry
  else if (patch.retry) run.retry = { ...patch.retry }
}

/** Replaces the entries with the same key, and appends the others. An entry without a key is dropped. */
function upserted<Key extends string, Entry extends { [key in Key]?: string }>(
  entries: readonly Entry[],
  changes: readonly Entry[] | undefined,
  key: Key,
  copy: (entry: Entry) => Entry,
): readonly Entry[] {
  if (!changes?.length) return entries
  const next = [...entries]
  for (const change of changes) {
    const id = change[key]
    if (!id) continue
    // Searches the growing copy and not `entries`, so the later of two changes with the same key
    // replaces the earlier one.
    const index = next.findIndex((entry) => entry[key] === id)
    // With three entries, a missing key gives `splice(3, 1, …)`, which finds nothing to delete and
    // appends; a match at 1 replaces that entry in place.
    next.splice(index < 0 ? next.length : index, 1, copy(change))
  }
  return next
}

function withoutItems(steers: readonly SteerTurn[], removals: readonly string[] = []): readonly SteerTurn[] {
  return removals.length > 0 ? steers.filter(({ item_id }) => !removals.includes(item_id)) : steers
}

function changedBlocks(blocks: readonly UIMessage[], delta: RuntimeDelta): readonly UIMessage[] {
  const { message_appends = [], progress_appends = [], message_upserts = [] } = delta
  const isChanged = message_appends.length + progress_appends.length + message_upserts.length > 0
  if (!isChanged && !delta.reset_messages) return inOrder(blocks)
  // The helpers below write into this array, so it has to be a new one. After a reset it is empty,
  // and appended text begins new blocks.
  const next = delta.reset_messages ? [] : [...blocks]
  for (const entry of message_appends) appendText(next, entry)
  for (const entry of progress_appends) appendProgress(next, entry)
  // Upserts come last because they carry whole blocks: if a delta appends " b" to "a" and also
  // upserts the block as "a b", the result is "a b" and not the text twice.
  for (const block of message_upserts) upsertBlock(next, block)
  return inOrder(next)
}

function appendText(blocks: UIMessage[], { id, type, content }: MessageAppend) {
  // Search from the end: the block that grows is nearly always the last one.
  const index = blocks.findLastIndex((block) => block.id === id && block.type === type)
  const block = blocks[index]
  if (!block) blocks.push({ id, type, content })
  else if (block.type === 'text' || block.type === 'reasoning') {
    // Puts a new object into the list, because the run before the change still holds the old one
    // and the transcript compares blocks by identity.
    blocks[index] = { ...block, content: block.content + content }
  }
}

function appendProgress(blocks: UIMessage[], { id, input, progress }: ProgressAppend) {
  const index = blocks.findLastIndex((block) => block.id === id && block.type === 'tool')
  const block = blocks[index]
  // Progress for an unknown call is dropped, since it holds too little to build a tool block from.
  if (block?.type !== 'tool') return
  blocks[index] = { ...block, ...(input && { input }), progress: [...(block.progress ?? []), progress] }
}

function upsertBlock(blocks: UIMessage[], change: UIMessage) {
  const index = indexOfBlock(blocks, change)
  const known = blocks[index]
  const block = cloneUIMessage(change)
  // The known id stays, and with it the block's place: a call shown as block 4 that arrives again
  // as block 7 remains block 4.
  if (known) blocks[index] = { ...block, id: known.id }
  else blocks.push(block)
}

/** Finds a tool call by its call id first: a call whose block id has changed must not appear twice. */
function indexOfBlock(blocks: readonly UIMessage[], { id, ...change }: UIMessage): number {
  const callId = change.type === 'tool' && change.tool_call_id
  const ofCall = callId
    ? blocks.findLastIndex((block) => block.type === 'tool' && block.tool_call_id === callId)
    : -1
  // The match by block id ignores the type, so an upsert can turn a block into one of another
  // type.
  return ofCall < 0 ? blocks.findLastIndex((block) => block.id === id) : ofCall
}

function inOrder(blocks: readonly UIMessage[]): readonly UIMessage[] {
  // Blocks that are in order already, equal ids included, come back as the same array; callers can
  // then see that nothing changed.
  const isOrdered = blocks.every((block, index) => index === 0 || blocks[index - 1]!.id <= block.id)
  return isOrdered ? blocks : blocks.toSorted((a, b) => a.id - b.id)
}
