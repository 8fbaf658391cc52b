/*
 * Holds text that users send while a run is active, in two queues per session: steer and
 * follow-up. One set of handlers is built for both kinds, and each picks its queue from queuesFor
 * and changes that shared array in place. Adding needs an active run, editing and cancelling need
 * the author, and a waiting follow-up can be moved over to the steer queue.
 */
import type { QueueMove } from '@tavro/sdk'
import { acceptedInput, acceptInput, type QueuedInput, type QueueKind, queuesOf } from '../chat/queues'
import { activeRun } from '../chat/run'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { dataPlane, del, get, patch, post, put } from '../core/route'
import { chatOf } from '../world/chats'

const CAPACITY = 20

type SessionCall = Call & { params: { session_id: string } }
type ItemCall = SessionCall & { params: { item_id: string } }

function queuesFor({ state, bot, params }: SessionCall) {
  return queuesOf(state, chatOf(state, bot, params.session_id).record.id)
}

const enqueue = (kind: QueueKind) => (call: SessionCall) => {
  const { state, user, params } = call
  const queue = queuesFor(call)[kind]
  const { text: given = '', invocation_id = '' } = call.body<{ text?: string; invocation_id?: string }>()
  const text = given.trim()
  if (!text) throw new Failure(400, 'queue_request_invalid')
  // Repeats are settled before the run and the capacity are checked, so a client that retries an
  // accepted input gets the same item back even if the run has ended or the queue has filled up
  // since.
  const known = acceptedInput(state, invocation_id, text)
  if (known === 'conflict') throw new Failure(409, 'queue_invocation_conflict')
  if (known) return known
  const run = activeRun(state, params.session_id)
  if (!run) throw new Failure(409, 'queue_no_active_run')
  if (kind === 'steer' && !run.takesSteers) throw new Failure(409, 'queue.steer_unsupported')
  // Twenty inputs may wait; the twenty-first is refused.
  if (queue.length >= CAPACITY) throw new Failure(409, 'queue_capacity_exceeded')
  const item = acceptInput(state, invocation_id, text, user.id)
  queue.push(item)
  return item
}

/** Finds an input to change: only its author may do that, and only while it waits. */
function ownItem(call: ItemCall, queue: QueuedInput[]) {
  const item = queue.find(({ item_id }) => item_id === call.params.item_id)
  if (!item) throw new Failure(409, 'queue_item_not_pending')
  if (item.created_by_user_id !== call.user.id) throw new Failure(403, 'queue_item_not_editable')
  return item
}

const edit = (kind: QueueKind) => (call: ItemCall) =>
  Object.assign(ownItem(call, queuesFor(call)[kind]), {
    text: call.body<{ text: string }>('text').text.trim(),
  })

const cancel = (kind: QueueKind) => (call: ItemCall) => {
  const queue = queuesFor(call)[kind]
  // ownItem throws when the item is missing, so indexOf can't give -1 here, which would make
  // splice remove the last input.
  queue.splice(queue.indexOf(ownItem(call, queue)), 1)
}

const reorder = (kind: QueueKind) => (call: SessionCall) => {
  const queue = queuesFor(call)[kind]
  const { item, before } = call.body<QueueMove>('item')
  const from = queue.findIndex(({ item_id }) => item_id === item.item_id)
  if (from < 0) throw new Failure(409, 'queue_item_not_pending')
  const moved = queue.splice(from, 1)
  // The target is looked up after the removal, because taking the item out shifts those behind it.
  // Moving A before C in [A, B, C] leaves [B, C], finds C at 1 and gives [B, A, C].
  const to = queue.findIndex(({ item_id }) => item_id === before?.item_id)
  // Without a before item, or with one that no longer waits, the moved input goes to the end.
  queue.splice(to < 0 ? queue.length : to, 0, ...moved)
  return { items: queue }
}

/**
 * Both const markers keep the path a literal type instead of widening it to string.
 */
const of = <const Name extends QueueKind>(name: Name) =>
  `/bots/{bot_id}/sessions/{session_id}/${name}-queue` as const

export default dataPlane(
  get('/bots/{bot_id}/sessions/{session_id}/queue', { needs: 'chat' }, (call) => {
    const { steer, 'follow-up': follow_up } = queuesFor(call)
    const run = activeRun(call.state, call.params.session_id)
    return { steer, follow_up, steer_supported: run?.takesSteers ?? false }
  }),
  ...(['steer', 'follow-up'] as const).flatMap((kind) => [
    get(of(kind), { needs: 'chat' }, (call) => ({ items: queuesFor(call)[kind] })),
    post(of(kind), { needs: 'chat' }, enqueue(kind)),
    put(`${of(kind)}/reorder`, { needs: 'chat' }, reorder(kind)),
    patch(`${of(kind)}/{item_id}`, { needs: 'chat' }, edit(kind)),
    del(`${of(kind)}/{item_id}`, { needs: 'chat' }, cancel(kind)),
  ]),
  post(`${of('follow-up')}/{item_id}/steer`, { needs: 'chat' }, (call) => {
    const queues = queuesFor(call)
    const item = ownItem(call, queues['follow-up'])
    const run = activeRun(call.state, call.params.session_id)
    if (!run) throw new Failure(409, 'queue_target_run_not_active')
    if (!run.takesSteers) throw new Failure(409, 'queue.steer_unsupported')
    // The move comes after every check, so a refused request leaves the follow-up where it was.
    // The same object changes queues and keeps its id and author.
    queues['follow-up'].splice(queues['follow-up'].indexOf(item), 1)
    queues.steer.push(item)
    return item
  }),
)
