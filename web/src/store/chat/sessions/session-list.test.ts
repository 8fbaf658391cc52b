/*
 * Exercises the session list through the functions that `createSessionList` returns, with plain
 * refs in place of the chat selection and the transcript. Each test starts with an empty list, but
 * the refs live as long as the module, and only the selected session is cleared between tests.
 * Many tests empty the list with `replaceSessions([])` to see which records survive because they
 * are remembered. Others compare the revision before and after a call, since an unchanged revision
 * means that the call stored nothing.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { ref, shallowRef } from 'vue'
import { sortByRecency } from '../../chat-list.utils'
import { createSessionList, type SessionList } from './session-list'
import type { ChatMessage, ForkOrigin, SessionSummary } from '../types'

const currentBotId = ref<string | null>('bot')
const sessionId = ref<string | null>(null)
const messages = shallowRef<readonly ChatMessage[]>([])
let list: SessionList

beforeEach(() => {
  sessionId.value = null
  // A new list has no records, remembered ids or deletions, so nothing of these carries over
  // between tests.
  list = createSessionList({ currentBotId, sessionId, messages })
})

/**
 * The title follows from the id, so an expected "title a" means that the first record of "a" is
 * still in place.
 */
const session = (id: string, fields: Partial<SessionSummary> = {}): SessionSummary => ({
  id,
  title: `title ${id}`,
  ...fields,
})
const ids = () => list.sessions.value.map(({ id }) => id)
const titleOf = (id: string) => list.knownSessionSummary(id)?.title
/** Whether `act` raises the revision of the list. */
function changes(act: () => void) {
  const before = list.currentSessionListRevision()
  act()
  return list.currentSessionListRevision() !== before
}

describe('pages', () => {
  it('keep their order, each session once', () => {
    // The doubled "b" keeps its first place, which gives b, a.
    list.replaceSessions([session('b'), session('a'), session('b')])
    // "a" is already listed, so its late copy is dropped along with its title. Only "c" is added.
    list.appendSessions([session('a', { title: 'late' }), session('c')])
    expect([ids(), titleOf('a')]).toEqual([['b', 'a', 'c'], 'title a'])
    expect(changes(() => list.appendSessions([session('c')]))).toBe(false)
    // A first page counts as a change even when it is empty, unlike a further page that brings
    // nothing new.
    expect(changes(() => list.replaceSessions([]))).toBe(true)
  })

  it('never take a title away', () => {
    list.replaceSessions([session('a'), session('b')])
    list.rememberSession(session('c'))
    // A blank title gives way to the known one, while the new type is still taken. "b" brings a
    // title of its own, which wins.
    list.replaceSessions([session('a', { title: ' ', type: 'chat' }), session('b', { title: 'new' })])
    // "c" is only remembered so far, yet its known title fills the gap when a page lists it.
    list.appendSessions([session('c', { title: undefined })])
    expect(list.sessions.value).toEqual([
      session('a', { type: 'chat' }),
      session('b', { title: 'new' }),
      session('c'),
    ])
  })

  it('lead on as long as there is a cursor', () => {
    expect(list.hasMoreSessions.value).toBe(false)
    list.sessionsCursor.value = 'next'
    expect(list.hasMoreSessions.value).toBe(true)
  })
})

it('puts a new or changed session first, and knows it so when the list lets go of it', () => {
  list.replaceSessions([session('a'), session('b')])
  // The record stays as it is, but the id is now remembered. That is what lets "b" outlive the
  // empty page below.
  list.rememberSession(session('b'))
  // The id goes in front of the listed ones and its second occurrence falls away: b, a, b becomes
  // b, a.
  list.upsertSession(session('b', { title: 'new' }))
  list.upsertSession(session('c'))
  expect(ids()).toEqual(['c', 'b', 'a'])
  list.replaceSessions([])
  expect(titleOf('b')).toBe('new')
})

it('patches only what is listed, in its place', () => {
  list.replaceSessions([session('a'), session('b')])
  list.rememberSession(session('b'))
  list.rememberSession(session('c'))
  list.patchSessionInList('b', { title: 'new' })
  // "c" is remembered but not listed, so the patch does not reach it.
  expect(changes(() => list.patchSessionInList('c', { title: 'new' }))).toBe(false)
  expect([ids(), titleOf('b'), titleOf('c')]).toEqual([['a', 'b'], 'new', 'title c'])
  list.replaceSessions([])
  // "a" was only listed and is forgotten with the list. "b" was remembered too, and keeps the
  // patched title.
  expect([titleOf('a'), titleOf('b')]).toEqual([undefined, 'new'])
})

it('keeps what it knows of a listed session when a folder tells of it late', () => {
  list.replaceSessions([session('a', { title: 'new' })])
  // The older title is not stored, but the call still marks "a" as remembered, so it stays known
  // once the list is empty.
  list.rememberSession(session('a', { title: 'old' }))
  expect(titleOf('a')).toBe('new')
  list.replaceSessions([])
  expect(titleOf('a')).toBe('new')
})

it('retitles a session wherever it is known', () => {
  list.replaceSessions([session('a')])
  list.rememberSession(session('a'))
  list.rememberSession(session('b'))
  // The last id has no record. Retitling must not create one, which the two titles expected below
  // confirm.
  for (const id of ['a', 'b', 'unknown']) list.updateKnownSessionTitle(id, 'new')
  expect(changes(() => list.updateKnownSessionTitle('a', ' '))).toBe(false)
  list.replaceSessions([])
  expect(list.knownSessions.value.map(({ title }) => title)).toEqual(['new', 'new'])
})

it('knows remembered sessions after the listed ones', () => {
  list.rememberSession(session('x'))
  list.rememberSession(session('a'))
  list.rememberSession(session('y'))
  list.replaceSessions([session('b'), session('a')])
  // The listed ones come first in their order, then the remembered ones in the order they were
  // learnt. "a" is both and appears once, at its listed place.
  expect(list.knownSessions.value.map(({ id }) => id)).toEqual(['b', 'a', 'x', 'y'])
  // Removal also ends the remembering. Otherwise "a" would stay known.
  list.removeSessionFromList('a')
  expect([ids(), list.knownSessionSummary('a')]).toEqual([['b'], undefined])
  expect(changes(() => list.removeSessionFromList('a'))).toBe(false)
  list.clearRememberedSessions()
  // "x" and "y" were only remembered and go, which leaves the listed "b".
  expect(list.knownSessions.value).toHaveLength(1)
})

describe('a deleted session', () => {
  const deleted = session('gone')

  // The functions read `list` when they are called, not when this table is built, because
  // `beforeEach` has not yet made one by then.
  it.each<[string, () => void]>([
    ['a first page', () => list.replaceSessions([session('a'), deleted])],
    ['a further page', () => list.appendSessions([deleted])],
    ['an update', () => list.upsertSession(deleted)],
    ['a summary read by its id', () => list.rememberSession(deleted)],
  ])('does not come back through %s', (_name, act) => {
    list.markSessionDeleted('bot', 'gone')
    // Marking a session twice raises the revision only once.
    expect(changes(() => list.markSessionDeleted('bot', 'gone'))).toBe(false)
    act()
    expect(list.knownSessionSummary('gone')).toBeUndefined()
    expect(changes(list.clearDeletedSessionIds)).toBe(true)
    // The same call gets through now, which shows that only the mark held it back.
    act()
    expect(list.knownSessionSummary('gone')).toBeDefined()
  })

  it('is one of its own bot', () => {
    list.markSessionDeleted('other', 'gone')
    // The bot named in the record decides, not the selected one.
    list.rememberSession({ ...deleted, bot_id: 'other' })
    expect(list.knownSessionSummary('gone')).toBeUndefined()
    // Without a bot of its own, the record counts as one of the selected bot, where nothing was
    // deleted.
    list.rememberSession(deleted)
    expect(list.knownSessionSummary('gone')).toBeDefined()
  })
})

describe('activity', () => {
  // Both have the same ISO form, so comparing them as text compares the times.
  const [early, late] = ['2024-05-06T07:00:00.000Z', '2024-05-06T08:00:00.000Z']

  it.each([
    ['listed', () => list.replaceSessions([session('a', { updated_at: early })])],
    ['remembered', () => list.rememberSession(session('a', { updated_at: early }))],
  ])('moves the time of a %s session forward only', (source, learn) => {
    learn()
    expect(list.touchKnownSession('a', late)).toEqual({
      source,
      session: session('a', { updated_at: late }),
      visibleInRecents: true,
    })
    // An earlier time, the same time and no time at all each leave the record alone, so the
    // revision stays.
    expect(changes(() => [early, late, undefined].forEach((at) => list.touchKnownSession('a', at)))).toBe(
      false,
    )
  })

  it('that the server has yet to date goes above the others, and below what changes there next', () => {
    list.replaceSessions([session('a', { updated_at: late }), session('b', { updated_at: early })])
    // Sorted here because a touch changes only the time of a record, not its place in the list.
    const newest = () => sortByRecency(list.sessions.value)[0]?.id
    // "b" gets the newest listed time plus one millisecond, 08:00:00.001, so the change to "a" at
    // 08:01 still passes it.
    list.moveSessionToTop('b')
    expect(newest()).toBe('b')
    list.touchKnownSession('a', late.replace('08:00', '08:01'))
    expect(newest()).toBe('a')
  })

  it('of subagents and strangers is not shown', () => {
    list.rememberSession(session('a', { type: 'subagent' }))
    expect(list.touchKnownSession('a').visibleInRecents).toBe(false)
    const unknown = { source: 'unknown', session: null, visibleInRecents: false }
    // An id without a record stays unknown, with a time or without, and no record is made for it.
    expect([list.touchKnownSession('b', late), list.touchKnownSession('')]).toEqual([unknown, unknown])
  })
})

it('tells whether the selected session can be written in, as soon as that is known', () => {
  sessionId.value = 'a'
  expect(list.activeChatReadOnly.value).toBe(false)
  // Remembering is enough: the active session is looked up among the known records, not just the
  // listed ones.
  list.rememberSession(session('a', { type: 'chat', channel_type: 'telegram' }))
  expect(list.activeChatReadOnly.value).toBe(true)
  // The new record replaces the old one whole, so the channel type does not linger.
  list.upsertSession(session('a'))
  expect(list.activeChatReadOnly.value).toBe(false)
})

describe('the anchor of a fork', () => {
  const turn = (id: string, role: ChatMessage['role'], fields: object = {}) =>
    ({ id, role, ...fields }) as ChatMessage
  // The first reply is shown under one id and has another on the server. The second can also be
  // found by its external id.
  const turns = [
    turn('ask 1', 'user'),
    turn('shown', 'assistant', { serverId: 'reply 1' }),
    turn('ask 2', 'user'),
    turn('reply 2', 'assistant', { externalMessageId: 'external' }),
    turn('ask 3', 'user'),
  ]
  // Without an id the key is left out, as in the list when no earlier reply remains to anchor to.
  const forkedAt = (fork_message_id?: string) => ({
    forked_from: { session_id: 'source', ...(fork_message_id && { fork_message_id }) },
  })

  const anchorOf = (id: string) => {
    const origin = list.knownSessionSummary(id)?.metadata?.forked_from as ForkOrigin
    return origin.fork_message_id
  }

  // Each row gives the index of the replaced turn, the anchor before and the anchor after.
  // Replacing turn 2 removes "reply 2", so the anchor moves to the last reply before it, "reply
  // 1". Before turn 0 there is no reply, so the anchor goes. From turn 4 on there is no "reply 1",
  // so it stays.
  it.each([
    ['the last inherited exchange', 2, 'reply 2', 'reply 1'],
    ['everything', 0, 'reply 2', undefined],
    ['a reply known by another id', 2, 'external', 'reply 1'],
    ['a turn after the inherited ones', 4, 'reply 1', 'reply 1'],
  ])('when %s is replaced', (_name, replaced, anchor, moved) => {
    // Read by the list when no turns are passed. The value outlasts this test, and the later ones
    // pass their own turns.
    messages.value = turns
    const origin = session('fork', { metadata: { ...forkedAt(anchor), other: 1 } })
    list.replaceSessions([origin])
    const restore = list.updateForkAnchorForReplacedMessage('fork', turns[replaced]!)
    expect(list.knownSessionSummary('fork')?.metadata).toEqual({ ...forkedAt(moved), other: 1 })
    // Undefined when the anchor did not move, as in the last row.
    restore?.()
    expect(list.knownSessionSummary('fork')).toEqual(origin)
  })

  it('goes back without undoing what else happened', () => {
    list.rememberSession(session('fork', { metadata: forkedAt('reply 2') }))
    const restore = list.updateForkAnchorForReplacedMessage('fork', turns[2]!, turns)
    expect([list.hasListedSession('fork'), anchorOf('fork')]).toEqual([false, 'reply 1'])
    // Comes between the move and its return. Restoring changes only the anchor, so the new title
    // has to survive.
    list.updateKnownSessionTitle('fork', 'new')
    restore?.()
    expect(list.knownSessionSummary('fork')).toEqual({
      id: 'fork',
      title: 'new',
      metadata: forkedAt('reply 2'),
    })
  })

  it('stays without a fork, or without the turn', () => {
    list.rememberSession(session('plain'))
    list.rememberSession(session('fork', { metadata: forkedAt('reply 2') }))
    expect(list.updateForkAnchorForReplacedMessage('plain', turns[0]!, turns)).toBeUndefined()
    // The turn looks like the first one but is another object. Turns are found by identity, so
    // this one is not among them.
    expect(
      list.updateForkAnchorForReplacedMessage('fork', turn('ask 1', 'user'), turns.slice(0, 4)),
    ).toBeUndefined()
  })
})
