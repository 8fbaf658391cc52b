/**
 * The sessions that need the signed-in user, over all bots of the current team: the one source for dots, counts, the
 * inbox, the badge and the notifications. The server decides what is unread. `useSessionViewing` marks a session as
 * read once it was seen, the chat store once its question has an answer, and the session's menu marks it either way.
 */
import { defineStore } from 'pinia'
import { computed, shallowReactive, shallowRef } from 'vue'
import {
  type AttentionEvent,
  fetchUnreadSessions,
  setReadState,
  streamUserAttentionEvents,
  type UnreadItem,
} from '@/composables/api/attention-api'
import { useRetryingStream } from '@/composables/useRetryingStream'
import { createGeneration } from '@/utils/generation'
import { awaitsAnswer } from '@/utils/session-attention'

export type UnreadEntry = {
  sessionId: string
  botId: string
  title: string
  /**
   * "reply": a reply is ready. "failed": a run failed. "needs_input": a question or consent waits. "update": a task
   * had news to tell. "marked": the user marked it unread.
   */
  kind: string
  attentionAt: string
  /** Marking the entry as read covers everything up to this time. */
  readThrough: string
  /** The user marked it unread. */
  marked: boolean
  scheduleId?: string
}

/** One row of the inbox: a session, or all unread runs of one schedule. */
export type InboxGroup = { key: string; latest: UnreadEntry; entries: UnreadEntry[] }

/** How long an entry that arrived live counts as new, for its animation. */
export const FRESH_ATTENTION_MS = 2000

const timeOf = (timestamp: string) => Date.parse(timestamp) || 0
const momentKey = (sessionId: string, at: string) => `${sessionId}@${at}`
const readingKey = ({ sessionId, readThrough }: UnreadEntry) => momentKey(sessionId, readThrough)

const fromWire = (item: UnreadItem): UnreadEntry => ({
  sessionId: item.session_id,
  botId: item.bot_id,
  title: item.title ?? '',
  kind: item.attention_kind,
  attentionAt: item.attention_at,
  readThrough: item.read_through || item.attention_at,
  marked: item.marked === true,
  scheduleId: item.schedule_id || undefined,
})

const readingOf = ({ sessionId, readThrough }: UnreadEntry) => ({
  session_id: sessionId,
  unread: false as const,
  through: readThrough,
})

export const useUnreadStore = defineStore('unread', () => {
  /** Replaced as a whole by every change. */
  const entries = shallowRef<ReadonlyMap<string, UnreadEntry>>(new Map())
  const listeners = new Set<(entry: UnreadEntry) => void>()
  const stream = useRetryingStream()

  let isRunning = false
  /** Advances at each start and stop of the stream. */
  const following = createGeneration()
  const summaries = createGeneration()
  /** Changes since the newest summary was asked for: an entry, or undefined for a session that was read. */
  let changesMeanwhile: Map<string, UnreadEntry | undefined> | undefined
  /** By session: when it last needed attention (`seen`), and up to when it is read (`reads`). */
  const seen = new Map<string, number>()
  const reads = new Map<string, number>()
  /** The requests that mark one session as read, by `readingKey`. */
  const reading = shallowReactive(new Map<string, Promise<void>>())
  const arrivals = new Map<string, number>()

  const seenAt = (sessionId: string) => seen.get(sessionId) ?? 0
  const readUntil = (sessionId: string) => reads.get(sessionId) ?? 0
  const isRead = ({ sessionId, readThrough }: UnreadEntry) => readUntil(sessionId) >= timeOf(readThrough)

  function start() {
    if (isRunning) return
    isRunning = true
    const isFollowed = following.supersede()
    void refetch()
    stream.start((signal) =>
      streamUserAttentionEvents(signal, (event) => {
        if (isFollowed()) handleEvent(event)
      }),
    )
  }

  function stop() {
    isRunning = false
    following.advance()
    changesMeanwhile = undefined
    stream.stop()
  }

  function reset() {
    stop()
    entries.value = new Map()
    for (const memory of [seen, reads, reading, arrivals]) memory.clear()
  }

  async function refetch() {
    const isFollowed = following.begin()
    const isNewest = summaries.supersede()
    const isCurrent = () => isFollowed() && isNewest()
    const changes: typeof changesMeanwhile = new Map()
    changesMeanwhile = changes
    try {
      const items = await fetchUnreadSessions()
      if (!isCurrent()) return
      const next = new Map<string, UnreadEntry>()
      for (const entry of items.map(fromWire)) {
        if (isRead(entry)) continue
        next.set(entry.sessionId, entry)
        noteSeen(entry)
      }
      for (const [sessionId, entry] of changes) {
        if (entry) next.set(sessionId, entry)
        else next.delete(sessionId)
      }
      entries.value = next
    } catch (error) {
      if (isCurrent()) console.error('Failed to load unread sessions:', error)
    } finally {
      if (changesMeanwhile === changes) changesMeanwhile = undefined
    }
  }

  function handleEvent(event: AttentionEvent) {
    switch (event.type) {
      case 'attention_ready':
      case 'dropped':
        void refetch()
        break
      case 'session_attention':
        receive(fromWire(event))
        break
      case 'session_unread': {
        const entry = fromWire(event)
        if (!isRead(entry)) put(entry)
        break
      }
      case 'session_read':
        applyRead(event.session_id, event.read_at)
    }
  }

  function receive(entry: UnreadEntry) {
    const { sessionId, attentionAt } = entry
    if (timeOf(attentionAt) <= Math.max(seenAt(sessionId), readUntil(sessionId))) return
    noteSeen(entry)
    const now = Date.now()
    for (const [key, at] of arrivals) if (now - at >= FRESH_ATTENTION_MS) arrivals.delete(key)
    arrivals.set(momentKey(sessionId, attentionAt), now)
    put(entry)
    for (const listener of listeners) listener(entry)
  }

  const noteSeen = ({ sessionId, attentionAt }: UnreadEntry) =>
    seen.set(sessionId, Math.max(seenAt(sessionId), timeOf(attentionAt)))

  function put(...changed: UnreadEntry[]) {
    const next = new Map(entries.value)
    for (const entry of changed) {
      next.set(entry.sessionId, entry)
      changesMeanwhile?.set(entry.sessionId, entry)
    }
    entries.value = next
  }

  function remove(...sessionIds: string[]) {
    if (!sessionIds.some((id) => entries.value.has(id))) return
    const next = new Map(entries.value)
    for (const id of sessionIds) next.delete(id)
    entries.value = next
  }

  /** Updates the titles of entries when sessions were renamed. */
  function takeTitles(sessions: readonly { id: string; title?: string }[]) {
    const renamed = sessions.flatMap(({ id, title }) => {
      const entry = entries.value.get(id)
      return entry && title && title !== entry.title ? [[id, { ...entry, title }] as const] : []
    })
    if (renamed.length > 0) entries.value = new Map([...entries.value, ...renamed])
  }

  /** Removes the entry of a session that was read, unless the session has needed attention again since. */
  function applyRead(sessionId: string, readAt: string) {
    reads.set(sessionId, Math.max(readUntil(sessionId), timeOf(readAt)))
    const entry = entries.value.get(sessionId)
    if (entry && !isRead(entry)) return
    remove(sessionId)
    changesMeanwhile?.set(sessionId, undefined)
  }

  /** Marks a session as read. Never fails: a dot that could not be cleared stays. */
  function markRead(sessionId: string): Promise<void> {
    const entry = entries.value.get(sessionId)
    if (!entry) return Promise.resolve()
    const key = readingKey(entry)
    const request = reading.get(key) ?? sendReading(entry)
    reading.set(key, request)
    void request.then(() => {
      if (reading.get(key) === request) reading.delete(key)
    })
    return request
  }

  /** Call it when a session waits for no answer, with the server's time of that if something may have come since. */
  function markAnswered(sessionId: string, at?: string) {
    const entry = entries.value.get(sessionId)
    if (entry && awaitsAnswer(entry) && (!at || timeOf(at) > timeOf(entry.attentionAt)))
      void markRead(sessionId)
  }

  async function sendReading(entry: UnreadEntry) {
    const isFollowed = following.begin()
    try {
      await setReadState([readingOf(entry)])
      if (isFollowed()) applyRead(entry.sessionId, entry.readThrough)
    } catch (error) {
      console.error('Failed to mark session read:', error)
    }
  }

  /**
   * Marks sessions as read, apart from those that wait for an answer. Resolves to their ids, for an undo. After a failure
   * they come back to the inbox.
   */
  async function markSessionsRead(sessionIds: readonly string[]): Promise<string[]> {
    const isFollowed = following.begin()
    const unread = [...new Set(sessionIds)]
      .flatMap((id) => entries.value.get(id) ?? [])
      .filter((entry) => !awaitsAnswer(entry))
    if (unread.length === 0) return []
    remove(...unread.map(({ sessionId }) => sessionId))
    try {
      await setReadState(unread.map(readingOf))
    } catch (error) {
      if (isFollowed()) {
        // Leave out sessions that another window has read, or that need attention again.
        put(...unread.filter((entry) => !entries.value.has(entry.sessionId) && !isRead(entry)))
      }
      throw error
    }
    if (!isFollowed()) return []
    for (const { sessionId, readThrough } of unread) applyRead(sessionId, readThrough)
    return unread.map(({ sessionId }) => sessionId)
  }

  const markAllRead = () => markSessionsRead([...entries.value.keys()])

  async function markUnread(sessionIds: readonly string[]) {
    if (sessionIds.length === 0) return
    const isFollowed = following.begin()
    const items = await setReadState(sessionIds.map((id) => ({ session_id: id, unread: true })))
    if (isFollowed()) put(...items.map(fromWire))
  }

  /** Reports live attention only: what the summary brings was there before. */
  function onAttention(listener: (entry: UnreadEntry) => void): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  /** The entries to show. One that is being marked as read would flash when a reply ends before the reader's eyes. */
  const shown = computed(
    () => new Map([...entries.value].filter(([, entry]) => !reading.has(readingKey(entry)))),
  )
  const inbox = computed(() =>
    [...shown.value.values()].sort((a, b) => timeOf(b.attentionAt) - timeOf(a.attentionAt)),
  )
  const inboxGroups = computed(() => {
    const groups = new Map<string, InboxGroup>()
    for (const entry of inbox.value) {
      const key = entry.scheduleId ? `schedule:${entry.scheduleId}` : entry.sessionId
      const group = groups.get(key)
      if (group) group.entries.push(entry)
      else groups.set(key, { key, latest: entry, entries: [entry] })
    }
    return [...groups.values()]
  })
  const bySchedule = computed(
    () =>
      new Map(
        inboxGroups.value.flatMap(({ latest, entries }) =>
          latest.scheduleId ? [[latest.scheduleId, entries] as const] : [],
        ),
      ),
  )
  const countByBot = computed(() => {
    const counts = new Map<string, number>()
    for (const { botId } of shown.value.values()) counts.set(botId, (counts.get(botId) ?? 0) + 1)
    return counts
  })

  return {
    entries,
    total: computed(() => shown.value.size),
    countByBot,
    inbox,
    inboxGroups,
    bySchedule,
    start,
    stop,
    reset,
    isUnread: (sessionId: string) => shown.value.has(sessionId),
    kindOf: (sessionId: string) => shown.value.get(sessionId)?.kind,
    entryOf: (sessionId: string) => shown.value.get(sessionId),
    isFresh: (sessionId: string, attentionAt: string) =>
      Date.now() - (arrivals.get(momentKey(sessionId, attentionAt)) ?? -Infinity) < FRESH_ATTENTION_MS,
    /** Call it for a deleted session. */
    remove,
    refetch,
    takeTitles,
    markRead,
    markAnswered,
    markSessionsRead,
    markAllRead,
    markUnread,
    onAttention,
  }
})
