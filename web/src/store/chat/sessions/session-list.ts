import { computed, type ComputedRef, type Ref, ref, type ShallowRef, shallowRef } from 'vue'
import { messageIdentityId } from '../../chat-list.normalize'
import { DEFAULT_SESSION_TYPES, isReadOnlySession } from '../../chat-list.utils'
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
 * learnt of in another way. A session that was deleted here comes back through neither.
 */
export interface SessionList {
  /** Replaced as a whole at every change. */
  readonly sessions: Readonly<ShallowRef<readonly SessionSummary[]>>
  readonly sessionsCursor: Ref<string | null>
  /** The cursor leads on. */
  readonly hasMoreSessions: ComputedRef<boolean>
  readonly loadingMoreSessions: Ref<boolean>
  readonly activeSession: ComputedRef<SessionSummary | undefined>
  readonly knownSessions: ComputedRef<readonly SessionSummary[]>
  readonly activeChatReadOnly: ComputedRef<boolean>
  readonly activeChatCanFork: ComputedRef<boolean>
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
  touchKnownSession: (sessionId: string, timestamp?: string) => TouchedSession
  isDeletedSession: (botId: string, sessionId: string) => boolean
  markSessionDeleted: (botId: string, sessionId: string) => void
  clearDeletedSessionIds: () => void
  clearRememberedSessions: () => void
  /** Another number after every change: an answer that was asked for before one is out of date. */
  currentSessionListRevision: () => number
  /** Moves a fork's anchor out of the turns that are about to go; the answer puts it back. */
  updateForkAnchorForReplacedMessage: (
    sessionId: string,
    replaced: ChatMessage,
    turns?: readonly ChatMessage[],
  ) => (() => void) | undefined
}

type Summaries = ReadonlyMap<string, SessionSummary>

export function createSessionList({ currentBotId, sessionId, messages }: SessionListDeps): SessionList {
  const sessions = shallowRef<readonly SessionSummary[]>([])
  const listed = computed<Summaries>(() => new Map(sessions.value.map((session) => [session.id, session])))
  const remembered = shallowRef<Summaries>(new Map())
  const deletedIdsByBot = new Map<string, Set<string>>()
  const sessionsCursor = ref<string | null>(null)
  const loadingMoreSessions = ref(false)
  let revision = 0

  function list(next: readonly SessionSummary[]) {
    sessions.value = next
    revision++
  }

  function remember(next: Summaries) {
    remembered.value = next
    revision++
  }

  const isDeleted = (id: string, botId = currentBotId.value) =>
    deletedIdsByBot.get(trimmedText(botId))?.has(id) ?? false

  const isDeletedSession = ({ id, bot_id }: SessionSummary) => isDeleted(id, trimmedText(bot_id) || undefined)

  const known = (id: string) => listed.value.get(id) ?? remembered.value.get(id)

  /** Sessions that may be shown, each once and with the title that is known when the server has none yet. */
  function admitted(page: readonly SessionSummary[]): SessionSummary[] {
    const byId = new Map<string, SessionSummary>()
    for (const session of page) {
      if (!isDeleted(session.id)) byId.set(session.id, preserveSessionSummary(session, known(session.id)))
    }
    return [...byId.values()]
  }

  function replaceSessions(page: readonly SessionSummary[]) {
    const next = admitted(page)
    list(next)
    return next
  }

  function appendSessions(page: readonly SessionSummary[]) {
    const fresh = admitted(page).filter(({ id }) => !listed.value.has(id))
    if (fresh.length > 0) list([...sessions.value, ...fresh])
  }

  function upsertSession(session: SessionSummary) {
    for (const next of admitted([session])) {
      list([next, ...sessions.value.filter(({ id }) => id !== next.id)])
      if (remembered.value.has(next.id)) rememberSession(next)
    }
  }

  function rememberSession(session: SessionSummary) {
    if (isDeletedSession(session)) return
    remember(new Map(remembered.value).set(session.id, session))
  }

  function patchSessionInList(id: string, fields: Partial<SessionSummary>) {
    const session = listed.value.get(id)
    if (!session || isDeletedSession(session)) return
    const patched = { ...session, ...fields }
    list(sessions.value.map((each) => (each === session ? patched : each)))
  }

  function updateKnownSessionTitle(sessionId: string, title: string) {
    const id = sessionId.trim()
    if (!id || !title.trim()) return
    patchSessionInList(id, { title })
    const session = remembered.value.get(id)
    if (session) rememberSession({ ...session, title })
  }

  function removeSessionFromList(id: string) {
    if (listed.value.has(id)) list(sessions.value.filter((session) => session.id !== id))
    if (remembered.value.has(id)) remember(new Map([...remembered.value].filter(([key]) => key !== id)))
  }

  function touchSessionInList(id: string, timestamp?: string) {
    const session = listed.value.get(id)
    if (session && isNewer(timestamp, session)) patchSessionInList(id, { updated_at: timestamp })
  }

  function touchKnownSession(sessionId: string, timestamp?: string): TouchedSession {
    const id = sessionId.trim()
    const source = listed.value.has(id) ? 'listed' : remembered.value.has(id) ? 'remembered' : 'unknown'
    if (source === 'listed') touchSessionInList(id, timestamp)
    const session = known(id)
    if (!session) return { source, session: null, visibleInRecents: false }
    const touched =
      source === 'remembered' && isNewer(timestamp, session) ? { ...session, updated_at: timestamp } : session
    if (touched !== session) rememberSession(touched)
    const type = trimmedText(touched.type) || 'chat'
    return { source, session: touched, visibleInRecents: DEFAULT_SESSION_TYPES.includes(type) }
  }

  function markSessionDeleted(botId: string, sessionId: string) {
    const [bot, id] = [botId.trim(), sessionId.trim()]
    if (!bot || !id || isDeleted(id, bot)) return
    deletedIdsByBot.set(bot, (deletedIdsByBot.get(bot) ?? new Set()).add(id))
    revision++
  }

  function clearDeletedSessionIds() {
    if (deletedIdsByBot.size === 0) return
    deletedIdsByBot.clear()
    revision++
  }

  function clearRememberedSessions() {
    if (remembered.value.size > 0) remember(new Map())
  }

  function updateForkAnchorForReplacedMessage(
    sessionId: string,
    replaced: ChatMessage,
    turns: readonly ChatMessage[] = messages.value,
  ) {
    const id = sessionId.trim()
    const anchor = forkAnchor(known(id))
    if (!anchor) return undefined
    const start = turns.indexOf(replaced)
    if (start < 0 || !turns.slice(start).some((turn) => hasMessageId(turn, anchor))) return undefined
    const reply = turns.slice(0, start).findLast(({ role }) => role === 'assistant')
    const inherited = reply ? messageIdentityId(reply) : ''

    // Whatever else the session learns between the two moves stays.
    function moveAnchor(messageId: string) {
      const session = known(id)
      if (!session) return
      const metadata = withForkAnchor(session, messageId)
      patchSessionInList(id, { metadata })
      rememberSession({ ...session, metadata })
    }
    moveAnchor(inherited)
    return () => moveAnchor(anchor)
  }

  const activeSession = computed(() => known(trimmedText(sessionId.value)))

  return {
    sessions,
    sessionsCursor,
    hasMoreSessions: computed(() => sessionsCursor.value !== null),
    loadingMoreSessions,
    activeSession,
    knownSessions: computed(() => [
      ...sessions.value,
      ...[...remembered.value.values()].filter(({ id }) => !listed.value.has(id)),
    ]),
    activeChatReadOnly: computed(() => !!activeSession.value && isReadOnlySession(activeSession.value)),
    activeChatCanFork: computed(() => activeSession.value?.type === 'chat'),
    replaceSessions,
    appendSessions,
    upsertSession,
    rememberSession,
    knownSessionSummary: (id) => known(trimmedText(id)),
    hasListedSession: (id) => listed.value.has(id.trim()),
    patchSessionInList,
    updateKnownSessionTitle,
    removeSessionFromList,
    touchSessionInList,
    touchKnownSession,
    isDeletedSession: (botId, id) => isDeleted(id.trim(), botId),
    markSessionDeleted,
    clearDeletedSessionIds,
    clearRememberedSessions,
    currentSessionListRevision: () => revision,
    updateForkAnchorForReplacedMessage,
  }
}

/** A copy without a title, as the server has it at first, doesn't take away the one on screen. */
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
  [turn.serverId, turn.id, turn.role === 'system' ? undefined : turn.externalMessageId].some(
    (known) => known?.trim() === id,
  )
