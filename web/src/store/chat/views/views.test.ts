/*
 * Runs the chat views as a whole against an in-memory server and checks what the window would
 * show, what counts as busy and which sessions are followed. A test fills the stored history,
 * makes a run live with follow, and then reads reactive values or the recorded hook calls. Since
 * takeCalls empties that record, each of its expectations covers what happened since the one
 * before. Several tests leave a send or a fetch open on purpose, because the state in between is
 * what they look at.
 */
import { describe, expect, it, vi } from 'vitest'
import { computed } from 'vue'
import { runView, text } from '../chat.fixtures'
import { exchanges, keys, lines, pendingAnswer, replied } from '../transcript/transcript.fixtures'
import type { ChatViewTargetInput, UITurn } from '../types'
import { BOT, openViews } from './views.fixtures'

/**
 * Stands in for the step that decides when a loaded history is put on screen, here without delay.
 */
const applyAtOnce = async (applyHistory: () => void) => applyHistory()
const running = (fields = {}) => runView({ messages: [text(0)], ...fields })

// A missing field falls back to what the window shows, but null for the session is an answer of
// its own: a draft. An empty view id falls back to 'chat', while an empty bot id becomes
// '__unbound__' and not the current bot.
describe('a target', () => {
  it.each<[ChatViewTargetInput | undefined, string]>([
    [undefined, 'bot selected chat'],
    [{ botId: 'other', viewId: 'tab' }, 'other selected tab'],
    [{ sessionId: null }, 'bot null chat'],
    [{ sessionId: 'a', viewId: '' }, 'bot a chat'],
    [{ botId: '' }, '__unbound__ selected chat'],
  ])('%j means %s', (target, meant) => {
    const { views, sessionId } = openViews()
    sessionId.value = 'selected'
    const { botId, sessionId: session, viewId } = views.normalizeTarget(target)
    expect(`${botId} ${session} ${viewId}`).toBe(meant)
  })

  it('is focused when it is what the window shows', () => {
    const { views, sessionId, currentBotId } = openViews()
    // The empty target follows the selection and is focused from the start. The others differ from
    // the window in one field each: session, tab or bot.
    const targets: ChatViewTargetInput[] = [{}, { sessionId: 'a' }, { viewId: 'tab' }, { botId: 'other' }]
    const focused = () => targets.map(views.isFocusedTarget)
    expect(focused()).toEqual([true, false, false, false])
    sessionId.value = 'a'
    expect(focused()).toEqual([true, true, false, false])
    expect(views.isFocusedTarget({ sessionId: null })).toBe(false)
    // Without a bot nothing is focused, not even the target that follows the selection.
    currentBotId.value = null
    expect(views.isFocusedTarget({})).toBe(false)
  })
})

it('shows the transcript of whatever the window is on', async () => {
  const { views, sessionId, history } = openViews()
  history.set('a', exchanges(1, 1))
  expect(views.messages.value).toEqual([])
  sessionId.value = 'a'
  // Called without arguments, it reads the selected session.
  await views.refreshCurrentSession()
  expect(keys(views.messages.value)).toEqual(['u1', 'a1'])
  views.clearHistoryView()
  // Clearing leaves nothing older to load in this session. The draft has a transcript of its own,
  // so hasMoreOlder is true again once the selection is null.
  expect([views.messages.value, views.hasMoreOlder.value]).toEqual([[], false])
  sessionId.value = null
  expect(views.hasMoreOlder.value).toBe(true)
})

describe('streaming', () => {
  it('is said of the sessions of the selected bot only', () => {
    const { views, sessionId, currentBotId, follow } = openViews()
    // The views have to exist before their runs can be seen. They are created with 'b' first, yet
    // the ids come back as 'a', 'b'.
    for (const id of ['b', 'a', 'idle']) views.sessionTranscript(BOT, id)
    const seen = computed(() => [views.streaming.value, views.streamingSessionIds.value])
    expect(seen.value).toEqual([false, []])
    follow('a', running())
    follow('b', running())
    // A run that just changes the configuration does not count as streaming.
    follow('idle', running({ configuration_only: true }))
    expect(seen.value).toEqual([false, ['a', 'b']])
    sessionId.value = 'a'
    expect(seen.value).toEqual([true, ['a', 'b']])
    currentBotId.value = 'other'
    // The run of 'a' goes on, but with another bot selected even a direct question about it is
    // answered with false.
    expect([views.isSessionStreaming(BOT, 'a'), views.streamingSessionIds.value]).toEqual([false, []])
  })

  it('wakes nobody while a reply only grows', () => {
    const { views, follow } = openViews()
    views.sessionTranscript(BOT, 'a')
    let asked = 0
    const isStreaming = computed(() => {
      // Counts how often the value is worked out. It rises to 2 when the run begins and must stay
      // there while the reply grows, although follow bumps the projection version each time.
      asked++
      return views.isChatViewStreaming({ sessionId: 'a' })
    })
    expect(isStreaming.value).toBe(false)
    follow('a', running())
    expect(isStreaming.value).toBe(true)
    const ids = views.streamingSessionIds.value
    follow('a', running({ messages: [text(0), text(1)] }))
    // The ids are compared by identity: an equal but new array would wake whoever depends on it.
    expect([isStreaming.value, asked, views.streamingSessionIds.value === ids]).toEqual([true, 2, true])
    follow('a', running({ status: 'completed' }))
    expect([isStreaming.value, views.streamingSessionIds.value]).toEqual([false, []])
  })

  it('begins for a new chat with its first message, in its view alone', async () => {
    const { views } = openViews()
    const busy = (viewId: string) => views.isChatViewStreaming({ viewId })
    // The first send is registered for the view 'tab'. The window itself is on the draft 'chat',
    // so neither that nor views.streaming is busy.
    views.firstSend.begin({ botId: BOT, viewId: 'tab' }, 'first', '', () => {})
    expect([busy('tab'), busy('chat'), views.streaming.value]).toEqual([true, false, false])
    // The tab may show another chat by now, whether the message has made its own or not.
    const isBusyWith = (id: string) => views.isChatViewStreaming({ viewId: 'tab', sessionId: id })
    expect(isBusyWith('other')).toBe(false)
    views.promoteDraftChatView({ viewId: 'tab' }, 'made')
    // After promotion both the draft target and the new session count as busy, but a different
    // session in the same tab does not.
    expect([busy('tab'), isBusyWith('made'), isBusyWith('other')]).toEqual([true, true, false])
    views.firstSend.finish('first')
    // This stream has no session id yet and is tied to its tab by the composer scope 'bot:tab'.
    // Its promise is left open, as the test looks at the time before an answer.
    void views.assistantStreams.trackAssistantStream({
      invocationId: 'second',
      assistantTurn: views.transcriptForTarget().createOptimisticAssistantTurn(),
      botId: BOT,
      sessionId: '',
      composerScope: 'bot:tab',
    })
    expect([busy('tab'), busy('chat'), views.streaming.value]).toEqual([true, false, true])
    // A scope that is passed in takes precedence over the one that belongs to the view, so 'chat'
    // is busy when asked about the scope of 'tab'.
    expect(views.isChatViewStreaming({ viewId: 'chat' }, 'bot:tab')).toBe(true)
  })
})

/** A send into a session, whose run has not ended. */
function sendInto(sessionId: string, { views }: ReturnType<typeof openViews>) {
  const { transcript } = views.chatView({ sessionId })
  // The same invocation id is used for the turn and the tracked stream. A test ends the send with
  // resolveAssistantStream('send').
  const assistantTurn = transcript.createOptimisticAssistantTurn('send')
  transcript.appendToView(assistantTurn)
  void views.assistantStreams.trackAssistantStream({
    invocationId: 'send',
    assistantTurn,
    botId: BOT,
    sessionId,
  })
  return assistantTurn
}

describe('an idle session may be read again', () => {
  // Puts another session on screen. As long as nothing is shown, being hidden is no obstacle to
  // reading 'a' again.
  const shownElsewhere = (opened: ReturnType<typeof openViews>) =>
    opened.views.bindChatView('q', { sessionId: 'other' })

  // Each row arranges one state around session 'a'. Most rows show nothing at all, so that their
  // refusal comes from the arranged obstacle and not from 'a' being hidden behind another session.
  it.each<[string, boolean, (opened: ReturnType<typeof openViews>) => unknown]>([
    ['while nothing is shown', true, () => {}],
    [
      'while it is shown beside another',
      true,
      (opened) => {
        shownElsewhere(opened)
        opened.views.bindChatView('p', { sessionId: 'a' })
      },
    ],
    ['but not behind another', false, shownElsewhere],
    ['but not during a run', false, ({ follow }) => follow('a', running())],
    [
      'but not while settings change',
      false,
      ({ follow }) => follow('a', running({ configuration_only: true })),
    ],
    ['but not while a message is on its way', false, (opened) => sendInto('a', opened)],
    [
      'but not while a reply still grows',
      false,
      ({ views }) => {
        const { transcript } = views.chatView({ sessionId: 'a' })
        // A growing reply in the transcript is enough, without a live run or a tracked send behind
        // it.
        transcript.appendToView(transcript.createOptimisticAssistantTurn())
      },
    ],
    [
      'but not before its first message is confirmed',
      false,
      ({ views }) => {
        views.firstSend.begin({ botId: BOT, viewId: 'tab' }, 'first', '', () => {})
        // The send is tied to session 'a' now but has not been finished, and this alone blocks a
        // refresh.
        views.firstSend.admit('first', 'a')
      },
    ],
  ])('%s', (_name, expected, arrange) => {
    const opened = openViews()
    // The view has to be there first, since a session without one is refused whatever its state,
    // as the last expectation shows.
    opened.views.sessionTranscript(BOT, 'a')
    arrange(opened)
    expect(opened.views.canRefreshIdleSession(BOT, 'a')).toBe(expected)
    expect(opened.views.canRefreshIdleSession(BOT, 'unknown')).toBe(false)
  })
})

describe('the first load of a history', () => {
  /** Loads the history, and returns whether the screen was covered meanwhile. */
  async function load(
    { views }: ReturnType<typeof openViews>,
    fetched: ReturnType<typeof pendingAnswer<UITurn[]>>,
  ) {
    // Not awaited yet: the loading flag has to be read while the answer is still open.
    const done = views.loadInitialMessages(BOT, 'a', applyAtOnce)
    const isCovered = views.chatView({ sessionId: 'a' }).transcript.loadingMessages.value
    // Does nothing when a test has rejected the answer before, because a promise settles once. The
    // same helper thus serves failed loads.
    fetched.resolve(exchanges(1, 1))
    // A failed load is judged by the flags of the view, so the rejection itself is dropped.
    await done.catch(() => {})
    return isCovered
  }
  function openSlowViews() {
    let fetched = pendingAnswer<UITurn[]>()
    // The function looks up the current answer on each call. A test has to call next() before each
    // load, or it would get the settled answer of the load before.
    const opened = openViews({ fetchMessages: () => fetched.promise })
    return { ...opened, next: () => (fetched = pendingAnswer<UITurn[]>()) }
  }

  it('covers the screen unless what is there can be trusted', async () => {
    const opened = openSlowViews()
    const covered = async () => load(opened, opened.next())
    // The second load is covered too, although a history is there: without the activity stream,
    // changes could have gone unnoticed.
    expect([await covered(), await covered()]).toEqual([true, true])
    opened.views.chatViews.setActivityStreamCoverage(BOT, true)
    // The beginning of coverage marks the session stale, so the first load is still covered. That
    // load clears the mark, and the next one leaves the screen as it is.
    expect([await covered(), await covered()]).toEqual([true, false])
    opened.views.chatViews.markSessionStale(BOT, 'a')
    expect(await covered()).toBe(true)
  })

  it('offers another try when there is nothing to show', async () => {
    const opened = openSlowViews()
    const { initialLoadFailed } = opened.views.chatView({ sessionId: 'a' })
    const failed = async () => {
      const fetched = opened.next()
      fetched.reject(new Error('offline'))
      await load(opened, fetched)
      return initialLoadFailed.value
    }
    expect(await failed()).toBe(true)
    const retry = opened.next()
    retry.resolve(exchanges(1, 1))
    await opened.views.retryInitialSessionLoad(BOT, 'a')
    // After the retry there is a history to show, so a later failure doesn't offer another try.
    expect([initialLoadFailed.value, await failed()]).toEqual([false, false])
  })

  it('leaves the first message of a new chat on screen, however often it fails', async () => {
    const opened = openSlowViews()
    const view = opened.views.chatView({ sessionId: 'a' })
    // Marks the view as one that shows turns of its own before any history was loaded, as
    // promotion of a draft does.
    view.clientBorn = true
    // Twice, because the first failure must not use up the mark that keeps the message on screen.
    for (let times = 0; times < 2; times++) {
      const fetched = opened.next()
      fetched.reject(new Error('offline'))
      expect([await load(opened, fetched), view.initialLoadFailed.value]).toEqual([false, false])
    }
    // The first load that succeeds clears the mark, and it does so without covering the screen.
    expect([await load(opened, opened.next()), view.clientBorn]).toEqual([false, false])
  })
})

describe('a history page', () => {
  it('is followed by the run as it is by then', async () => {
    const { views, follow, history } = openViews()
    const { transcript } = views.chatView({ sessionId: 'a' })
    const early = follow('a', running({ turn_position: 2 }))
    history.set('a', exchanges(1, 1))
    // The resync gets the early transcript, but the run completes while the page is under way.
    // What ends up on screen has to be the finished reply and not the one passed in.
    const resync = views.resyncRuntimeTranscript(BOT, 'a', early)
    follow('a', running({ turn_position: 2, status: 'completed', messages: [text(0, 'all of it')] }))
    await resync
    expect(lines(transcript.messages).at(-1)).toContain('all of it')
    expect(transcript.messages.at(-1)?.streaming).toBe(false)
    await views.resyncRuntimeTranscript(BOT, 'unknown', early)
    // A resync for a session without a view must not create one.
    expect(views.chatViews.getSession(BOT, 'unknown')).toBeUndefined()
  })

  it('keeps why the run failed, and tells the list', async () => {
    const { views, follow, history, takeCalls } = openViews()
    history.set('a', [replied('reply', 'turn', 1)])
    follow('a', running({ status: 'errored', error_code: 'agent.failed' }))
    await views.refreshCurrentSession(BOT, 'a')
    // The stored reply has no error of its own. The line ends with 'error' because the failure of
    // the live run is laid over the page.
    expect(lines(views.chatView({ sessionId: 'a' }).transcript.messages)).toEqual([
      'reply> answer turn | error',
    ])
    // The hook gets the session id and the time of the newest turn.
    expect(takeCalls()).toEqual(['refreshed a 2024-01-02T03:04:30.000Z'])
  })
})

it('lets the person choose the computer, and the session over the default', () => {
  const { views } = openViews()
  // Tries to set a computer from the given source and returns the one in force afterwards, which
  // is the former one when the attempt is ignored.
  const choose = (id: string, source: 'default' | 'session') => {
    views.initializeWorkspaceTargetSelection({}, id, { target_id: 'x', name: id }, source)
    return views.workspaceTargetSelectionFor().targetId
  }
  // A default fills an empty selection and doesn't replace another default, while the session's
  // own computer replaces a default.
  expect([choose('first', 'default'), choose('second', 'default'), choose('own', 'session')]).toEqual([
    'first',
    'first',
    'own',
  ])
  // A default can't replace the session's choice, and an empty id from the session is ignored.
  expect([choose('primary', 'default'), choose('', 'session')]).toEqual(['own', 'own'])
  views.setWorkspaceTargetSelection({}, 'picked')
  // What the person picked stays, even against the session.
  expect(choose('own', 'session')).toBe('picked')
  expect(views.workspaceTargetSelectionFor()).toEqual({ targetId: 'picked', snapshot: null, source: 'user' })
  views.resetWorkspaceTargetSelection()
  choose('first', 'default')
  // After the reset a default is accepted again. The snapshot carries the chosen id 'first' and
  // not the 'x' it was passed with.
  expect(views.workspaceTargetSelectionFor().snapshot).toEqual({ target_id: 'first', name: 'first' })
})

describe('a session on screen', () => {
  it('is followed, and let go of once it is hidden and idle', () => {
    const { views, takeCalls, follow } = openViews()
    views.bindChatView('p', { sessionId: 'a' })
    // Bound out of sight, so 'b' is not started until the same panel shows it.
    views.bindChatView('q', { sessionId: 'b' }, false)
    expect(takeCalls()).toEqual(['start bot a', 'summary bot a'])
    views.bindChatView('q', { sessionId: 'b' })
    views.unbindChatView('q')
    expect(takeCalls()).toEqual(['start bot b', 'summary bot b', 'stop bot b'])
    follow('a', running())
    // Hiding a session during its run stops nothing. The stop comes from releaseSessionRuntime,
    // after the run is gone.
    views.unbindChatView('p')
    expect(takeCalls()).toEqual([])
    follow('a', null)
    views.releaseSessionRuntime(BOT, 'a')
    views.releaseSessionRuntime(BOT, 'unknown')
    // A session without a view is stopped too. Being stopped doesn't remove the view of 'a' from
    // the cache.
    expect(takeCalls()).toEqual(['stop bot a', 'stop bot unknown'])
    expect(views.chatViews.getSession(BOT, 'a')).toBeDefined()
  })

  it('stays followed until a message that was sent there has its answer', () => {
    const opened = openViews()
    const { views, takeCalls } = opened
    const reply = sendInto('a', opened)
    views.bindChatView('p', { sessionId: 'a' })
    views.unbindChatView('p')
    // Twenty newer sessions exceed the cache limit, and 'a' is the longest unused of all. It stays
    // because its send has no answer yet.
    for (let number = 0; number < 20; number++) views.sessionTranscript(BOT, `s${number}`)
    views.chatViews.prune()
    expect(takeCalls()).not.toContain('stop bot a')
    // chatView would create a new view if the old one were gone, so finding the same transcript
    // through the reply proves that it was kept.
    expect(views.transcriptForTurn(reply)).toBe(views.chatView({ sessionId: 'a' }).transcript)
    views.assistantStreams.resolveAssistantStream('send')
    expect(reply.streaming).toBe(false)
  })
})

describe('a draft whose session was made', () => {
  it('is followed from then on when it is on screen', () => {
    const { views, takeCalls } = openViews()
    views.bindChatView('tab', { viewId: 'tab' })
    const seen = vi.fn()
    // One draft is on screen and the other was never bound. Both are announced, with a rising seq,
    // but the runtime is started just for the first.
    for (const viewId of ['tab', 'hidden']) {
      seen(views.promoteDraftChatView({ viewId, sessionId: null }, `of ${viewId}`).sessionId)
      seen(views.draftPromoted.value)
    }
    expect(seen.mock.calls.flat()).toEqual([
      'of tab',
      { botId: BOT, viewId: 'tab', sessionId: 'of tab', seq: 1 },
      'of hidden',
      { botId: BOT, viewId: 'hidden', sessionId: 'of hidden', seq: 2 },
    ])
    expect(takeCalls()).toEqual(['start bot of tab'])
  })

  it('shows that it is being made', () => {
    const { views } = openViews()
    const isCreating = computed(() => views.isCreatingDraft({ viewId: 'tab' }))
    expect(isCreating.value).toBe(false)
    // The key is added as a creation in progress would do it, and the computed value above has to
    // notice. A target with a session id is no draft, so it is never being created.
    views.draftSessionCreations.add(views.draftCreationKey({ viewId: 'tab' }))
    expect([isCreating.value, views.isCreatingDraft({ viewId: 'tab', sessionId: 'a' })]).toEqual([
      true,
      false,
    ])
  })
})

it('starts over without the views, the signals and what was being sent', () => {
  const { views, takeCalls } = openViews()
  views.bindChatView('p', { sessionId: 'a' })
  views.recordUserSent(BOT, 'a', 'chat', false)
  // The same message signal twice: the other fields are equal, and seq is what tells the second
  // from the first.
  views.recordUserSent(BOT, 'a', 'chat', false)
  expect(views.userSentInSession.value).toEqual({
    id: 'a',
    botId: BOT,
    viewId: 'chat',
    wasDraft: false,
    seq: 2,
  })
  views.firstSend.begin({ botId: BOT, viewId: 'tab' }, 'first', '', () => {})
  // Drops the calls made by binding, so that the stop during the reset stands alone.
  takeCalls()
  views.reset()
  expect([views.userSentInSession.value, views.chatViews.entries(), takeCalls()]).toEqual([
    null,
    [],
    ['stop bot a'],
  ])
  // The first send was never finished, yet the reset ends it.
  expect(views.isChatViewStreaming({ viewId: 'tab' })).toBe(false)
})
