/*
 * Checks deleting, renaming and forking sessions, and the cleanup after a failed first message.
 * The actions work on real views and a real list, while the server and the neighbouring parts are
 * stubs that write a line into `calls`. A test can replace single stubs, to refuse a request or to
 * hold its answer back while the bot, the user or the selection changes. The checks then compare
 * the list, the selection, the raised signals and the order of the calls.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { loadLocaleMessages } from '@/i18n/catalogs'
import { createGeneration } from '@/utils/generation'
import { type Changes, withChanges } from '../chat.fixtures'
import { createSessionActions, type SessionActionsDeps } from './session-actions'
import { createSessionList } from './session-list'
import { exchanges, keys, pendingAnswer } from '../transcript/transcript.fixtures'
import type { SessionSummary } from '../types'
import { BOT, openViews } from '../views/views.fixtures'

beforeAll(() => loadLocaleMessages('en'))

/** The actions over real views and a real list: "a" and "b" are listed, and "a" is selected. */
function openActions(changes: Changes<SessionActionsDeps> = {}) {
  const { views, front, currentBotId, sessionId, history } = openViews()
  const list = createSessionList({ currentBotId, sessionId, messages: views.messages })
  /** The calls to the server and the other parts, in order. */
  const calls: string[] = []
  // Stands for the signed-in user: advancing it makes whatever began before count as another
  // user's.
  const scope = createGeneration()
  // Builds a stub that logs its name and arguments as one line, such as "delete bot a". The line
  // is written during the call itself, before the returned promise settles.
  const note =
    (name: string) =>
    async (...details: unknown[]) =>
      void calls.push([name, ...details].join(' '))

  list.replaceSessions(['a', 'b'].map((id) => ({ id, title: id, type: 'chat' })))
  front.showSession('a')
  // The turns that a fork is expected to inherit: one exchange, read back later as u1 and a1.
  history.set('fork', exchanges(1, 1))

  const deps: SessionActionsDeps = {
    selection: front,
    views,
    chatViews: views.chatViews,
    targets: {
      readOnlyFor: () => false,
      // Only sessions of type "chat" can be forked here, so a test can forbid it by patching the
      // type in the list.
      canForkFor: (target) => list.knownSessionSummary(target?.sessionId)?.type === 'chat',
    },
    sessions: list,
    listRefresh: { refreshSessionsList: note('list') },
    integration: { abort: (target) => void note('abort')(target?.sessionId) },
    runtimeRegistry: { clearACPRuntimeStatus() {} },
    commandEvents: { rescopeSessionCommandEventToComposer: () => '' },
    api: {
      fetchSessions: async () => ({ items: [], nextCursor: null }),
      deleteSession: note('delete'),
      // Echoes the title it was sent, which lets a test see that the name was trimmed before the
      // request.
      updateSessionTitle: async (_bot, id, title) => ({ id, title, updated_at: '2024' }),
      async forkSessionFromTurn(botId, source, turn) {
        await note('fork')(botId, source, turn)
        return { id: 'fork', title: 'Copy', type: 'chat' }
      },
    },
    unread: { remove: (id) => void note('read')(id) },
    userScopeGeneration: scope,
    stopSessionRuntime() {},
    removeSessionView: (botId, id) => views.chatViews.removeSession(botId, id),
    forkFailedMessage: () => 'Failed to fork',
    reportApiError: (_failure, fallback) => void note('toast')(fallback),
  }
  const actions = createSessionActions(withChanges(deps, changes))
  const ids = () => list.sessions.value.map(({ id }) => id)
  return { actions, views, list, ids, currentBotId, sessionId, calls, scope }
}

describe('deleting', () => {
  it('leaves the selected session for an empty chat', async () => {
    const { actions, views, list, ids, sessionId, calls } = openActions()
    views.chatView()
    await actions.removeSession('a')
    // The run is aborted before the request, and the unread mark goes only after the server has
    // agreed.
    expect(calls).toEqual(['abort a', 'delete bot a', 'read a'])
    expect([ids(), sessionId.value]).toEqual([['b'], null])
    expect(views.chatViews.getSession(BOT, 'a')).toBeUndefined()
    expect(actions.deletedSession.value).toEqual({ id: 'a', botId: BOT, seq: 1 })
    // A late event about the deleted session must not bring it back into the list.
    list.upsertSession({ id: 'a' })
    expect(ids()).toEqual(['b'])
  })

  it('changes nothing when the server refuses', async () => {
    const { actions, ids, sessionId } = openActions({
      api: { deleteSession: () => Promise.reject(new Error('no')) },
    })
    await expect(actions.removeSession('a')).rejects.toThrow('no')
    // The refusal reaches the caller before anything local is dropped, so list, selection and
    // signal are as they were.
    expect([ids(), sessionId.value, actions.deletedSession.value]).toEqual([['a', 'b'], 'a', null])
  })

  it('leaves the sessions of another bot alone', async () => {
    const answer = pendingAnswer<void>()
    const { actions, ids, currentBotId, sessionId } = openActions({
      api: { deleteSession: () => answer.promise },
    })
    const done = actions.removeSession('a')
    // The bot changes while the delete is on its way. The signal is still raised for the first
    // bot, but the list and the selection now belong to the other one and stay untouched.
    currentBotId.value = 'other'
    answer.resolve()
    await done
    expect([ids(), sessionId.value, actions.deletedSession.value?.botId]).toEqual([['a', 'b'], 'a', BOT])
  })

  it('takes several one by one, the open one last, and tells which ones are left', async () => {
    const deleted: string[] = []
    const { actions, ids } = openActions({
      api: {
        async deleteSession(_bot, id) {
          deleted.push(id)
          if (id === 'b' || id === 'x') throw new Error(`not ${id}`)
        },
      },
    })
    // The empty id and the second "a" are filtered out. As "a" is selected it moves to the end,
    // which gives the order b, x, a. Both failures are listed, but only the first error is kept.
    const outcome = await actions.removeSessions(['a', 'b', '', 'a', 'x'])
    expect(outcome).toEqual({ failed: ['b', 'x'], error: new Error('not b') })
    expect([deleted, ids()]).toEqual([['b', 'x', 'a'], ['b']])
  })

  it('needs a bot', async () => {
    const { actions, currentBotId } = openActions()
    currentBotId.value = null
    await expect(actions.removeSession('a')).rejects.toThrow('Bot not selected')
    // Even an empty selection is rejected, because the bot is looked up before the ids.
    await expect(actions.removeSessions([])).rejects.toThrow('Bot not selected')
  })
})

it('renames a session as the server says', async () => {
  const { actions, list } = openActions()
  expect(await actions.renameSession('b', ' New ')).toMatchObject({ title: 'New' })
  expect(list.knownSessionSummary('b')).toMatchObject({ title: 'New', updated_at: '2024' })
  await expect(actions.renameSession('', 'New')).rejects.toThrow('Session not selected')
  // An older one that only its folder lists.
  list.rememberSession({ id: 'filed', title: 'Old' })
  // "filed" is remembered but not listed, so its title has to change among the known sessions too.
  await actions.renameSession('filed', 'New')
  expect(list.knownSessionSummary('filed')?.title).toBe('New')
})

describe('forking', () => {
  it('opens the copy with the turns that it inherits', async () => {
    const { actions, views, ids, calls } = openActions()
    expect(await actions.forkTurn('turn', { title: 'Asked for' })).toBe(true)
    // The new session is put in front at once; the stubbed reload adds nothing to the list.
    expect([ids(), calls]).toEqual([
      ['fork', 'a', 'b'],
      ['fork bot a turn', 'list bot'],
    ])
    expect(actions.forkedSessionRequested.value).toEqual({
      botId: BOT,
      viewId: 'chat',
      expectedSessionId: 'a',
      sessionId: 'fork',
      title: 'Copy',
      activate: true,
      seq: 1,
    })
    const { transcript } = views.chatView({ sessionId: 'fork' })
    // This load is not awaited and its callback does nothing, so the turns checked next are those
    // that `forkTurn` already put there.
    void views.loadInitialMessages(BOT, 'fork', async () => {})
    expect(keys(transcript.visibleMessages.value)).toEqual(['u1', 'a1'])
  })

  it('opens the copy also when its turns cannot be read yet', async () => {
    const { actions, calls } = openActions({
      views: { fetchSessionWindow: () => Promise.reject(new Error('offline')) },
    })
    // The view "tab" is not the focused one, so the copy is announced with `activate: false`.
    expect(await actions.forkTurn('turn', { target: { viewId: 'tab' } })).toBe(true)
    expect(actions.forkedSessionRequested.value).toMatchObject({ sessionId: 'fork', activate: false })
    expect(calls).not.toContain('toast Failed to fork')
  })

  it('opens the copy when only the answer was lost', async () => {
    const forkOf = (session_id: string, id: string) => ({ id, metadata: { forked_from: { session_id } } })
    const { actions, list, calls } = openActions({
      api: {
        forkSessionFromTurn: () => Promise.reject(new TypeError('Failed to fetch')),
        fetchSessions: async () => ({
          items: [forkOf('b', 'other'), forkOf('a', 'earlier'), forkOf('a', 'fork')],
          nextCursor: null,
        }),
      },
    })
    // Makes "earlier" known before the fork starts. Of the three sessions that the server lists,
    // "other" comes from another source and "earlier" is not new, which leaves "fork" as the copy
    // whose answer was lost.
    list.upsertSession(forkOf('a', 'earlier'))
    expect(await actions.forkTurn('turn')).toBe(true)
    expect([actions.forkedSessionRequested.value?.sessionId, calls]).toEqual(['fork', ['list bot']])
  })

  it('says when it failed, and can be tried again', async () => {
    const refusal = Object.assign(new Error('no'), { status: 403 })
    const { actions, calls } = openActions({
      api: { forkSessionFromTurn: () => Promise.reject(refusal) },
    })
    // A call turned away because the same fork is still running returns false without a toast. Two
    // toasts therefore show that the second try reached the server again.
    expect([await actions.forkTurn('turn'), await actions.forkTurn('turn')]).toEqual([false, false])
    expect(calls).toEqual(['toast Failed to fork', 'toast Failed to fork'])
  })

  it.each<[string, (opened: ReturnType<typeof openActions>) => unknown]>([
    ['a draft', ({ sessionId }) => (sessionId.value = null)],
    ['a discussion', ({ list }) => list.patchSessionInList('a', { type: 'discuss' })],
    [
      'a chat whose history is on its way',
      ({ views }) => void views.loadInitialMessages(BOT, 'a', async () => {}),
    ],
    [
      'a chat that is at work',
      ({ views }) => {
        // Admitting the first send "x" to session "a" is what makes the chat count as busy.
        views.firstSend.begin({ botId: BOT, viewId: 'chat' }, 'x', '', () => {})
        views.firstSend.admit('x', 'a')
      },
    ],
    ['a turn that is being forked', ({ actions }) => void actions.forkTurn('turn')],
  ])('is not done for %s', async (_name, arrange) => {
    const opened = openActions()
    arrange(opened)
    // In the last case the arranged fork has already logged its own call, so only the lines after
    // this point count. Its list reload may still follow, hence the filter by name.
    const before = opened.calls.length
    expect(await opened.actions.forkTurn('turn')).toBe(false)
    expect(opened.calls.slice(before).filter((call) => call.startsWith('fork'))).toEqual([])
  })

  it('changes nothing here after a sign-out', async () => {
    const answer = pendingAnswer<SessionSummary>()
    const { actions, ids, scope } = openActions({ api: { forkSessionFromTurn: () => answer.promise } })
    const done = actions.forkTurn('turn')
    scope.advance()
    answer.resolve({ id: 'fork' })
    // The result is true because the server did make the copy, although nothing is listed or
    // opened for the next user.
    expect([await done, ids(), actions.forkedSessionRequested.value]).toEqual([true, ['a', 'b'], null])
  })
})

it('takes back the session of a failed first message, and returns to its composer', async () => {
  const { actions, ids, sessionId, calls } = openActions({
    api: { deleteSession: () => Promise.reject(new Error('offline')) },
  })
  // The command event stub returns an empty scope, so the fallback "bot:tab" ends up in the
  // signal. The server's failure is swallowed and does not keep the session in the list.
  await actions.cleanupFailedDeferredSession(BOT, 'a', 'bot:tab')
  expect([ids(), sessionId.value]).toEqual([['b'], null])
  expect(actions.deletedSession.value).toEqual({ id: 'a', botId: BOT, composerScope: 'bot:tab', seq: 1 })
  // Without a session id nothing happens, so the log still holds just the two lines of the first
  // call.
  await actions.cleanupFailedDeferredSession(BOT, '')
  expect(calls).toEqual(['abort a', 'read a'])
  actions.reset()
  expect(actions.deletedSession.value).toBeNull()
})
