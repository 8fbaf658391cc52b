import { computed, type ComputedRef, type Ref, ref, shallowRef } from 'vue'
import { messageIdentityId } from '../../chat-list.normalize'
import { DEFAULT_SESSION_TYPES, isReadOnlySession, sortByRecency } from '../../chat-list.utils'
import { asRecord, trimmedText } from '@/utils/records'
import type { ChatMessage, ChatSelection, SessionSummary } from '../types'

export interface SessionListDeps extends Readonly<Pick<ChatSelection, 'currentBotId' | 'sessionId'>> {
  /** The turns of the focused transcript. */
  messages: Readonly<Ref<readonly ChatMessage[]>>
}

export interface TouchedSession {
  source: 'listed' | 'remembered' | 'unknown'
  session: SessionSummary | null
  visibleInRecents: boolean
}

/**
 * What the client knows of the current bot's sessions: those that the server listed, and "remembered" ones that it
 * learnt of in another way. Each has one record. A session that was deleted here comes back through neither.
 */
export interface SessionList {
  /** Replaced as a whole at every change. */
  readonly sessions: ComputedRef<readonly SessionSummary[]>
  readonly sessionsCursor: Ref<string | null>
  /** The server has another page. */
  readonly hasMoreSessions: ComputedRef<boolean>
  readonly loadingMoreSessions: Ref<boolean>
  readonly activeSession: ComputedRef<SessionSummary | undefined>
  readonly knownSessions: ComputedRef<readonly SessionSummary[]>
  readonly activeChatReadOnly: ComputedRef<boolean>
  replaceSessions: (page: readonly SessionSummary[]) => readonly SessionSummary[]
  appendSessions: (page: readonly SessionSummary[]) => void
  upsertSession: (session: SessionSummary) => void
  rememberSession: (session: SessionSummary) => void
  knownSessionSummary: (sessionId: string | null | undefined) => SessionSummary | undefined
  hasListedSession: (sessionId: string) => boolean
  patchSessionInList: (sessionId: string, fields: Partial<SessionSummary>) => void
  updateKnownSessionTitle: (sessionId: string, title: string) => void
  removeSessionFromList: (sessionId: string) => void
  touchSessionInList: (sessionId: string, timestamp?: string) => void
  /** For a change that the server has yet to date. This computer's clock may be wrong, so the list's own times count. */
  moveSessionToTop: (sessionId: string) => void
  touchKnownSession: (sessionId: string, timestamp?: string) => TouchedSession
  isDeletedSession: (botId: string, sessionId: string) => boolean
  markSessionDeleted: (botId: string, sessionId: string) => void
  clearDeletedSessionIds: () => void
  clearRememberedSessions: () => void
  /** Rises with every change, so that an answer which was asked for before one is known to be out of date. */
  currentSessionListRevision: () => number
  /** Moves a fork's anchor out of the turns that are about to go. The returned function puts it back. */
  updateForkAnchorForReplacedMessage: (
    sessionId: string,
    replaced: ChatMessage,
    turns?: readonly ChatMessage[],
  ) => (() => void) | undefined
}

export function createSessionList({ currentBotId, sessionId, messages }: SessionListDeps): SessionList {
  /** One record for each session that is listed or remembered. */
  const records = shallowRef<ReadonlyMap<string, SessionSummary>>(new Map())
  const listedIds = shallowRef<ReadonlySet<string>>(new Set())
  /** These sessions stay known when the list drops them. */
  const rememberedIds = new Set<string>()
  const deletedIdsByBot = new Map<string, Set<string>>()
  const sessionsCursor = ref<string | null>(null)
  const loadingMoreSessions = ref(false)
  let revision = 0

  const known = (id: string) => records.value.get(id)
  const recordsOf = (ids: Iterable<string>) => [...ids].flatMap((id) => known(id) ?? [])

  const sessions = computed(() => recordsOf(listedIds.value))

  /** Stores changed records and the ids that are listed now, and forgets what is neither listed nor remembered. */
  function update(changed: readonly SessionSummary[], listed: Iterable<string> = listedIds.value) {
    const ids = new Set(listed)
    const next = new Map([...records.value, ...changed.map((session) => [session.id, session] as const)])
    for (const id of next.keys()) if (!ids.has(id) && !rememberedIds.has(id)) next.delete(id)
    records.value = next
    listedIds.value = ids
    revision++
  }

  const isDeleted = (id: string, botId = currentBotId.value) =>
    deletedIdsByBot.get(botId ?? '')?.has(id) ?? false

  const isDeletedSession = ({ id, bot_id }: SessionSummary) => isDeleted(id, bot_id || undefined)

  /** Leaves out deleted sessions and doubles. A known title stays while the server has none. */
  function admitted(page: readonly SessionSummary[]): SessionSummary[] {
    const byId = new Map<string, SessionSummary>()
    for (const session of page) {
      if (!isDeleted(session.id)) byId.set(session.id, preserveSessionSummary(session, known(session.id)))
    }
    return [...byId.values()]
  }

  function replaceSessions(page: readonly SessionSummary[]) {
    const next = admitted(page)
    const ids = next.map(({ id }) => id)
    update(next, ids)
    return next
  }

  function appendSessions(page: readonly SessionSummary[]) {
    const fresh = admitted(page).filter(({ id }) => !listedIds.value.has(id))
    if (fresh.length > 0) update(fresh, [...listedIds.value, ...fresh.map(({ id }) => id)])
  }

  function upsertSession(session: SessionSummary) {
    for (const next of admitted([session])) update([next], [next.id, ...listedIds.value])
  }

  /** Adds a session that the list lacks. A listed one keeps its record: a folder's page may be out of date. */
  function rememberSession(session: SessionSummary) {
    if (isDeletedSession(session)) return
    rememberedIds.add(session.id)
    if (!listedIds.value.has(session.id) && known(session.id) !== session) update([session])
  }

  function patchKnownSession(id: string, fields: Partial<SessionSummary>) {
    const session = known(id)
    if (session && !isDeletedSession(session)) update([{ ...session, ...fields }])
  }

  function patchSessionInList(id: string, fields: Partial<SessionSummary>) {
    if (listedIds.value.has(id)) patchKnownSession(id, fields)
  }

  function removeSessionFromList(id: string) {
    if (!known(id)) return
    rememberedIds.delete(id)
    const others = [...listedIds.value].filter((listed) => listed !== id)
    update([], others)
  }

  function touchSessionInList(id: string, timestamp?: string) {
    if (listedIds.value.has(id)) touchKnownSession(id, timestamp)
  }

  function moveSessionToTop(id: string) {
    const newest = sortByRecency(sessions.value)[0]
    if (!newest?.updated_at || newest.id === id) return
    touchSessionInList(id, new Date(Date.parse(newest.updated_at) + 1).toISOString())
  }

  function touchKnownSession(id: string, timestamp?: string): TouchedSession {
    const before = known(id)
    if (!before) return { source: 'unknown', session: null, visibleInRecents: false }
    if (isNewer(timestamp, before)) patchKnownSession(id, { updated_at: timestamp })
    const session = known(id) ?? before
    const type = trimmedText(session.type) || 'chat'
    return {
      source: listedIds.value.has(id) ? 'listed' : 'remembered',
      session,
      visibleInRecents: DEFAULT_SESSION_TYPES.includes(type),
    }
  }

  function markSessionDeleted(botId: string, id: string) {
    if (!botId || !id || isDeleted(id, botId)) return
    deletedIdsByBot.set(botId, (deletedIdsByBot.get(botId) ?? new Set()).add(id))
    revision++
  }

  function clearDeletedSessionIds() {
    if (deletedIdsByBot.size === 0) return
    deletedIdsByBot.clear()
    revision++
  }

  function clearRememberedSessions() {
    if (rememberedIds.size === 0) return
    rememberedIds.clear()
    update([])
  }

  function updateForkAnchorForReplacedMessage(
    id: string,
    replaced: ChatMessage,
    turns: readonly ChatMessage[] = messages.value,
  ) {
    const anchor = forkAnchor(known(id))
    if (!anchor) return undefined
    const start = turns.indexOf(replaced)
    if (start < 0 || !turns.slice(start).some((turn) => hasMessageId(turn, anchor))) return undefined
    const reply = turns.slice(0, start).findLast(({ role }) => role === 'assistant')
    const inherited = reply ? messageIdentityId(reply) : ''

    // Change only the anchor: other news of the session that came between the two moves stay.
    function moveAnchor(messageId: string) {
      const session = known(id)
      if (!session) return
      rememberSession(session)
      patchKnownSession(id, { metadata: withForkAnchor(session, messageId) })
    }
    moveAnchor(inherited)
    return () => moveAnchor(anchor)
  }

  const activeSession = computed(() => known(sessionId.value ?? ''))

  return {
    sessions,
    sessionsCursor,
    hasMoreSessions: computed(() => sessionsCursor.value !== null),
    loadingMoreSessions,
    activeSession,
    knownSessions: computed(() => recordsOf(new Set([...listedIds.value, ...rememberedIds]))),
    activeChatReadOnly: computed(() => !!activeSession.value && isReadOnlySession(activeSession.value)),
    replaceSessions,
    appendSessions,
    upsertSession,
    rememberSession,
    knownSessionSummary: (id) => known(id ?? ''),
    hasListedSession: (id) => listedIds.value.has(id),
    patchSessionInList,
    updateKnownSessionTitle(id, title) {
      if (title.trim()) patchKnownSession(id, { title })
    },
    removeSessionFromList,
    touchSessionInList,
    moveSessionToTop,
    touchKnownSession,
    isDeletedSession: (botId, id) => isDeleted(id, botId),
    markSessionDeleted,
    clearDeletedSessionIds,
    clearRememberedSessions,
    currentSessionListRevision: () => revision,
    updateForkAnchorForReplacedMessage,
  }
}

/** Keeps the title on screen when the server's copy has none yet. */
function preserveSessionSummary(incoming: SessionSummary, known: SessionSummary | undefined): SessionSummary {
  const isUntitled = !trimmedText(incoming.title) && trimmedText(known?.title)
  return isUntitled ? { ...incoming, title: known?.title } : incoming
}

/** Times are ISO 8601 text, which sorts by time. */
const isNewer = (timestamp: string | undefined, { updated_at }: SessionSummary) =>
  !!timestamp && (!updated_at || updated_at < timestamp)

const forkAnchor = (session: SessionSummary | undefined): string =>
  trimmedText(asRecord(session?.metadata?.forked_from).fork_message_id)

function withForkAnchor({ metadata }: SessionSummary, messageId: string): Record<string, unknown> {
  const { fork_message_id: _moved, ...origin } = asRecord(metadata?.forked_from)
  return { ...metadata, forked_from: messageId ? { ...origin, fork_message_id: messageId } : origin }
}

const hasMessageId = (turn: ChatMessage, id: string) =>
  [turn.serverId, turn.id, turn.role === 'system' ? undefined : turn.externalMessageId].includes(id)
