/*
 * Manages the sessions of a bot: listing, creating, reading, changing, deleting and forking them,
 * plus a stream of their activity. Chats live in the map that chats(state) returns, and both
 * creating and forking go through addChat, which stores the chat and then announces it. Changes
 * are made on the stored record itself, so later requests see them at once.
 */
import { randomUUID } from 'node:crypto'
import type { SessionActivityEvent } from '@tavro/sdk'
import { activityTopic, publishActivity, renameSession } from '../chat/activity'
import { admitAgentSession } from '../chat/agents/sessions'
import { activeRun } from '../chat/run'
import { usableWorkdir } from '../chat/workdirs'
import type { Call } from '../core/call'
import { Failure } from '../core/failure'
import { limitOf } from '../core/paging'
import { dataPlane, del, get, patch, post } from '../core/route'
import { permissionsOn } from '../world/bots'
import { type Chat, chatOf, chats } from '../world/chats'
import { newSession, preferModel, type SessionRecord, type Turn } from '../world/session'

const PAGE_SIZE = 50
const USUAL_TYPES = ['chat', 'discuss', 'acp_agent', 'schedule']

/**
 * Orders sessions by update time, with the id to break ties. Sorting and the cursor must use the
 * same key, or pages would skip or repeat sessions; it is compared as text, so updated_at has to
 * sort correctly as a string.
 */
const sortKey = ({ updated_at, id }: SessionRecord) => `${updated_at} ${id}`

/**
 * Filters the bot's sessions, sorts them newest first and cuts one page. The cursor is the key of
 * the last session shown, and the next page takes only keys strictly below it.
 */
function listSessions({ state, bot, query }: Call) {
  const types = query.get('types')?.split(',') ?? USUAL_TYPES
  const parent = query.get('parent_session_id')
  const workdir = query.get('workdir_id')
  const hidesRuns = query.get('hide_schedule_runs') === 'true'
  const before = query.get('cursor')
  const limit = limitOf(query, PAGE_SIZE)
  const found = [...chats(state).values()]
    .filter(({ record }) => {
      const isWanted = record.bot_id === bot.id && types.includes(record.type)
      const isScheduleRun = record.metadata.schedule_id !== undefined
      return isWanted && (!workdir || record.workdir_id === workdir) && !(hidesRuns && isScheduleRun)
    })
    .map(({ record }) => record)
    .filter((record) => !parent || record.metadata.parent_session_id === parent)
    .filter((record) => !before || sortKey(record) < before)
    .sort((a, b) => (sortKey(a) < sortKey(b) ? 1 : -1))
  const items = found.slice(0, limit)
  const last = items.at(-1)
  // A cursor is given only if more sessions remain. With 120 sessions and a limit of 50, the pages
  // hold 50, 50 and 20, and the last has an empty cursor.
  return { items, next_cursor: last && found.length > limit ? sortKey(last) : '' }
}

/**
 * The body fields that a new session may take over; others are ignored.
 */
const GIVEN_AT_START = [
  'title',
  'type',
  'session_mode',
  'runtime_type',
  'bot_agent_id',
  'workdir_id',
  'metadata',
  'runtime_metadata',
  'preferred_chat_model_id',
  'preferred_reasoning_effort',
] as const

export default dataPlane(
  get('/bots/{bot_id}/sessions', { needs: 'chat' }, listSessions),

  post('/bots/{bot_id}/sessions', { needs: 'chat' }, (call) => {
    const { state, bot, user } = call
    const given = call.body()
    const fields = Object.fromEntries(
      GIVEN_AT_START.flatMap((name) => (given[name] === undefined ? [] : [[name, given[name]]])),
    )
    // The result isn't used: the call is there to let an unusable workdir stop the request before
    // a record is made.
    if (given.workdir_id) usableWorkdir(state, bot, given.workdir_id)
    const record = newSession(bot.id, user.id, fields)
    // The runtime is read from the finished record and not from the body, so a default set by
    // newSession counts too. Both the permission check and the admission come before addChat, so a
    // refused session is never stored or announced.
    if (record.runtime_type !== 'model') {
      if (!permissionsOn(bot, user).includes('workspace_exec')) throw new Failure(403, 'http.forbidden')
      admitAgentSession(state, record)
    }
    return addChat(call, { record, turns: [] })
  }),

  get('/bots/{bot_id}/sessions/events', { needs: 'chat' }, async function* (call) {
    // Listening starts before activity_ready is sent. The other way round, a change between the
    // two could be missed by a client that already believes it is up to date.
    const events = call.listen<SessionActivityEvent>(activityTopic(call.bot.id))
    yield { type: 'activity_ready', cache_invalidation: true }
    yield* events
  }),

  get('/bots/{bot_id}/sessions/model-preference-seed', { needs: 'chat' }, ({ state, bot, user }) => {
    // The seed comes from the user's own most recently updated session with this bot that has a
    // preferred model.
    const own = [...chats(state).values()]
      .map(({ record }) => record)
      .filter((record) => record.bot_id === bot.id && record.created_by_user_id === user.id)
      .filter((record) => record.preferred_chat_model_id)
      .sort((a, b) => (a.updated_at < b.updated_at ? 1 : -1))
    const [latest] = own
    return {
      model_id: latest?.preferred_chat_model_id ?? '',
      reasoning_effort: latest?.preferred_reasoning_effort ?? '',
    }
  }),

  get('/bots/{bot_id}/sessions/{session_id}', { needs: 'chat' }, ({ state, bot, params }) => {
    return chatOf(state, bot, params.session_id).record
  }),

  patch('/bots/{bot_id}/sessions/{session_id}', { needs: 'chat' }, (call) => {
    const { state, bot, params } = call
    const chat = chatOf(state, bot, params.session_id)
    const { title, expected_model_preference_revision: expected, ...choice } = call.body()
    // Model preferences change only if the client names the revision it last saw; without one, the
    // choice is left aside. A conflict throws before the rename below, so the title stays as it
    // was too.
    if (expected !== undefined) {
      if (expected !== chat.record.model_preference_revision) {
        throw new Failure(409, 'session.model_preference_conflict')
      }
      preferModel(chat.record, choice)
    }
    if (title !== undefined) renameSession(state, chat, title)
    return chat.record
  }),

  del('/bots/{bot_id}/sessions/{session_id}', { needs: 'chat' }, ({ state, bot, params }) => {
    const chat = chatOf(state, bot, params.session_id)
    // The chat leaves the map before its run is ended, so whatever reacts to the abort no longer
    // finds it there.
    chats(state).delete(chat.record.id)
    activeRun(state, chat.record.id)?.end('aborted')
  }),

  post('/bots/{bot_id}/sessions/{session_id}/fork', { needs: 'chat' }, (call) => {
    const { state, bot, user, params } = call
    const source = chatOf(state, bot, params.session_id)
    const { turn_id, title = '' } = call.body('turn_id')
    if (source.record.type !== 'chat') throw new Failure(409, 'session.fork_source_invalid')
    if (source.record.runtime_type === 'acp_agent') throw new Failure(409, 'session.fork_runtime_unsupported')
    // A question and its answer can share a turn_id, so the anchor is the last assistant turn that
    // has it. For user t1, assistant t1, user t2, assistant t2, forking at t1 gives index 1 and
    // keeps the first two turns.
    const end = source.turns.findLastIndex((turn) => turn.turn_id === turn_id && turn.role === 'assistant')
    if (end < 0) throw new Failure(404, 'session.fork_anchor_missing')
    return addChat(call, forkOf(source, source.turns.slice(0, end + 1), user.id, title))
  }),
)

/**
 * Stores the chat before publishing, so that a client reacting to the event can already load the
 * session.
 */
function addChat({ state, bot }: Call, chat: Chat) {
  chats(state).set(chat.record.id, chat)
  publishActivity(state, bot.id, { type: 'session_created', session_id: chat.record.id })
  return chat.record
}

/** The fork's turns are its own, so that neither chat changes with the other. */
function forkOf({ record }: Chat, inherited: Turn[], userId: string, title: string): Chat {
  // Maps each old turn_id to one new id, so turns that belonged together still do in the fork.
  const turnIds = new Map(inherited.map(({ turn_id }) => [turn_id, randomUUID()]))
  const turns = structuredClone(inherited).map((turn) => ({
    ...turn,
    id: randomUUID(),
    turn_id: turnIds.get(turn.turn_id) ?? '',
  }))
  // Links both sides: message_id is the anchor in the source, and fork_message_id is its copy in
  // the fork.
  const forked_from = {
    session_id: record.id,
    title: record.title,
    message_id: inherited.at(-1)?.id,
    fork_message_id: turns.at(-1)?.id,
  }
  const { runtime_type, session_mode, workdir_id, preferred_chat_model_id, preferred_reasoning_effort } =
    record
  // Only workspace_target is taken over from the metadata. A schedule_id or parent_session_id
  // stays behind, so the fork isn't listed as a schedule run or as a child of the source's parent.
  return {
    turns,
    record: newSession(record.bot_id, userId, {
      title: title.trim() || record.title,
      runtime_type,
      session_mode,
      workdir_id,
      preferred_chat_model_id,
      preferred_reasoning_effort,
      bot_agent_id: record.bot_agent_id,
      runtime_metadata: { ...record.runtime_metadata },
      metadata: { workspace_target: record.metadata.workspace_target, forked_from },
    }),
  }
}
