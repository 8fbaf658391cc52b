/*
 * Checks how chat views are shared, kept and dropped as panels come and go, using real transcript
 * controllers over an in-memory history. Each test opens its own registry through one helper,
 * drives it by binding, promoting, marking or resetting, and then reads the returned views or the
 * list of evicted keys. That list is in order of eviction, so it also shows which view the
 * registry chose to give up first. Network answers come from a map, so a test can fill the history
 * of a session before asking for a page.
 */
import { describe, expect, it } from 'vitest'
import { computed, ref } from 'vue'
import { text, tool } from '../chat.fixtures'
import { asked, keys, replied } from '../transcript/transcript.fixtures'
import type { ToolCallBlock, UITurn } from '../types'
import type { ChatView } from './chat-view'
import { type ChatViewRegistryDeps, createChatViewRegistry } from './view-registry'
import { BOT, transcriptSurroundings } from './views.fixtures'

/**
 * The given deps are spread last and replace the defaults. A test that passes its own onEvict
 * therefore gets nothing in evicted.
 */
function openRegistry(deps: Partial<ChatViewRegistryDeps> = {}) {
  const evicted: string[] = []
  const history = new Map<string, UITurn[]>()
  const currentBotId = ref<string | null>(BOT)
  const registry = createChatViewRegistry({
    ...transcriptSurroundings(history),
    currentBotId,
    isTurnRuntimeOwned: () => false,
    isSendPending: () => true,
    onEvict: ({ key }) => evicted.push(key),
    ...deps,
  })
  // Sessions and drafts share the view id 'view' by default, so promoteDraft(BOT, 'view', 'a')
  // turns draft() into session('a').
  const session = (sessionId: string, botId = BOT) => ({ botId, sessionId, viewId: 'view' })
  const draft = (viewId = 'view', botId = BOT) => ({ botId, sessionId: null, viewId })
  return { registry, evicted, history, session, draft, currentBotId }
}

/**
 * Gives the session id, or the view id of a draft, or null. Null and undefined views both come out
 * as null.
 */
const idOf = (view: ChatView | null | undefined) => view?.sessionId ?? view?.viewId ?? null

describe('a panel', () => {
  // The second binding reports both ends at once: 'b' gains its first visible panel while 'a'
  // loses its last.
  it('moves from one session to another', () => {
    const { registry, session } = openRegistry()
    registry.bindPanel('p', session('a'), true)
    const change = registry.bindPanel('p', session('b'), true)
    expect([idOf(change.activatedSession), idOf(change.deactivatedSession)]).toEqual(['b', 'a'])
    expect(registry.getPanel('p')).toBe(change.view)
    expect(registry.visibleSessionIds(BOT)).toEqual(['b'])
  })

  // Both panels get the same view object. The second binding activates nothing because 'p' shows
  // the session already, and taking 'p' away reports nothing because 'q' still shows it.
  it('shares a session with others, which is on screen as long as one of them is', () => {
    const { registry, session } = openRegistry()
    const first = registry.bindPanel('p', session('a'), true)
    const second = registry.bindPanel('q', session('a'), true)
    expect(second.view).toBe(first.view)
    expect(second.activatedSession).toBeNull()
    expect(registry.unbindPanel('p')).toBeUndefined()
    expect(idOf(registry.unbindPanel('q'))).toBe('a')
  })

  // Attachment counts here, not visibility. Draft 'one' loses its single panel when 'p' moves to a
  // session and is evicted, whereas 'two' survives the loss of 'q' because the hidden panel 'r'
  // still holds it.
  it('ends a draft that no other one shows', () => {
    const { registry, evicted, session, draft } = openRegistry()
    registry.bindPanel('p', draft('one'), true)
    registry.bindPanel('q', draft('two'), true)
    registry.bindPanel('r', draft('two'), false)
    registry.bindPanel('p', session('a'), true)
    registry.unbindPanel('q')
    expect(evicted).toEqual(['draft:bot:one'])
  })

  // Unbinding under another bot leaves a draft without panels in the registry, so coming back
  // finds the same object. The second unbinding happens under the draft's own bot and does evict
  // it.
  it('leaves its draft as it is while the window shows another bot', () => {
    const { registry, evicted, draft, currentBotId } = openRegistry()
    const { view } = registry.bindPanel('p', draft(), true)
    currentBotId.value = 'other'
    registry.unbindPanel('p')
    currentBotId.value = BOT
    expect(registry.bindPanel('p', draft(), true).view).toBe(view)
    registry.unbindPanel('p')
    expect(evicted).toEqual([view.key])
  })

  // A late unbinding that names the former bot must not tear down the new binding. With the
  // matching bot id it goes through.
  it('stays when it has moved on to another bot', () => {
    const { registry, session } = openRegistry()
    registry.bindPanel('p', session('a', 'other'), true)
    expect(registry.unbindPanel('p', BOT)).toBeUndefined()
    expect(registry.getPanel('p')?.botId).toBe('other')
    expect(idOf(registry.unbindPanel('p', 'other'))).toBe('a')
  })
})

// Each check throws before anything is stored, which the empty list of entries proves at the end.
it('refuses views and panels without the ids that tell them apart', () => {
  const { registry, session, draft } = openRegistry()
  expect(() => registry.getOrCreate(session('a', ''))).toThrow('Chat view requires a bot id')
  expect(() => registry.getOrCreate(draft(''))).toThrow('Draft chat view requires a stable view id')
  expect(() => registry.bindPanel('', draft(), true)).toThrow('Chat view binding requires a panel id')
  expect(() => registry.promoteDraft(BOT, 'view', '')).toThrow('Draft promotion requires bot, view')
  expect(registry.entries()).toEqual([])
})

// Creating a view adds a key to a reactive map in the middle of a computed. If the computed
// depended on that key being absent, its own write would invalidate it and runs would exceed 1.
it('makes a view for whoever computes with it, without making them start again', () => {
  const { registry, session } = openRegistry()
  const sessionId = ref('a')
  let runs = 0
  const view = computed(() => {
    runs++
    return registry.getOrCreate(session(sessionId.value))
  })
  expect([view.value, view.value, runs]).toEqual([view.value, view.value, 1])
  const first = view.value
  // The computed does depend on the view that it got, so removing the session makes it run again
  // and create a fresh one.
  registry.removeSession(BOT, 'a')
  expect(view.value).not.toBe(first)
})

describe('hidden sessions', () => {
  // The tool block is given with user_input, as turns of the history have it, while the registry
  // reads userInput. The rows therefore have to go through replaceHistoryView.
  const waiting = (fields: Partial<ToolCallBlock>) => [
    replied('reply', 'turn', 1, [text(0), tool(1, { ...fields, running: false })]),
  ]
  const pendingApproval = { approval_id: 'approval', status: 'pending' }
  const pendingQuestion = { user_input_id: 'question', status: 'pending' }

  it.each<[string, Partial<ToolCallBlock>, boolean]>([
    ['an approval', { approval: pendingApproval }, true],
    ['an approval of somebody else', { approval: { ...pendingApproval, can_approve: false } }, false],
    ['a decided approval', { approval: { ...pendingApproval, status: 'approved' } }, false],
    ['a question', { user_input: pendingQuestion }, true],
    ['a question to somebody else', { user_input: { ...pendingQuestion, can_respond: false } }, false],
  ])('with %s', (_name, fields, isKept) => {
    // With a limit of 1 and two hidden sessions, exactly one has to go. It is 'old', the longer
    // unused, unless that one must be kept; then 'new' goes in its place.
    const { registry, session, evicted } = openRegistry({ cacheLimit: 1 })
    registry.getOrCreate(session('old')).transcript.replaceHistoryView(waiting(fields))
    registry.getOrCreate(session('new'))
    registry.prune()
    expect(evicted).toEqual([`session:bot:${isKept ? 'new' : 'old'}`])
  })

  it('are let go of when there are more than twelve, the one longest unused first', () => {
    const { registry, session, draft, evicted } = openRegistry({
      isSessionStreaming: (_bot, sessionId) => sessionId === 's1',
    })
    // Creating views never prunes, so all 14 sessions are there until a panel is bound. The draft
    // does not count towards the limit.
    for (let number = 0; number < 14; number++) registry.getOrCreate(session(`s${number}`))
    registry.getOrCreate(draft())
    // Looking up 's0' and 's2' makes them the most recently used. The order of age is then s1, s3,
    // s4 and so on up to s13, s0, s2.
    registry.getSession(BOT, 's0')
    registry.getOrCreate(session('s2')).transcript.replaceHistoryView([replied('a', 'turn', 1)])
    expect(evicted).toEqual([])
    // The session bound here is visible and not counted. 14 hidden ones exceed 12 by two; 's1' is
    // streaming and skipped, so 's3' and 's4' go.
    registry.bindPanel('p', session('shown'), true)
    expect(evicted).toEqual(['session:bot:s3', 'session:bot:s4'])
  })
})

describe('a stale mark', () => {
  // The page is asked for at mark version 1, and the second mark makes it 2. When the page lands
  // the view is initialized but stays stale; the next page carries version 2 and clears the mark.
  it('outlives a page that was asked for before it', async () => {
    const { registry, session, history } = openRegistry()
    history.set('a', [replied('reply', 'turn', 1)])
    const view = registry.getOrCreate(session('a'))
    registry.markSessionStale(BOT, 'a')
    const refresh = view.transcript.refreshCurrentSession()
    registry.markSessionStale(BOT, 'a')
    await refresh
    expect([view.initialized, view.staleWhileHidden]).toEqual([true, true])
    await view.transcript.refreshCurrentSession()
    expect(view.staleWhileHidden).toBe(false)
  })

  it('is put on all sessions of a bot when its events begin or cease to come', () => {
    const { registry, session } = openRegistry()
    // The other bot's id begins with the same letters as the key of session 'a', so marking has to
    // compare bot ids and not the beginnings of keys.
    const [own, other] = [session('a'), session('a', 'bot:a')].map(registry.getOrCreate)
    const marks = () => [own!.staleMarkVersion, other!.staleMarkVersion]
    // The first false and the second true change nothing. The two real changes add one mark each,
    // which gives version 2.
    for (const covered of [false, true, true, false]) registry.setActivityStreamCoverage(BOT, covered)
    expect([marks(), registry.isActivityStreamCovered(BOT)]).toEqual([[2, 0], false])
  })
})

describe('a draft that becomes a session', () => {
  // The draft is visible in 'p' and attached but hidden in 'q'. Its two turns share the invocation
  // id 'invocation'.
  function promotable() {
    const opened = openRegistry()
    const { registry, draft } = opened
    const view = registry.bindPanel('p', draft(), true).view
    registry.bindPanel('q', draft(), false)
    const turns = [
      view.transcript.createOptimisticUserTurn('hello', [], 'invocation'),
      view.transcript.createOptimisticAssistantTurn('invocation'),
    ] as const
    view.transcript.appendToView(...turns)
    return { ...opened, view, turns }
  }

  it('takes its turns, choices and panels along', () => {
    const { registry, view, turns, evicted } = promotable()
    view.pairModelId.value = 'model'
    // Neither selection source was set, so both are still 'unset'. The values go over all the same
    // because the session view is new.
    view.workspaceTargetId.value = 'computer'
    const session = registry.promoteDraft(BOT, 'view', 'a')
    expect(session.transcript.messages).toEqual(turns)
    expect(session).toMatchObject({ kind: 'session', sessionId: 'a', clientBorn: true, initialized: false })
    expect([session.pairSync === view.pairSync, session.pairModelId.value]).toEqual([true, 'model'])
    expect(session.workspaceTargetId.value).toBe('computer')
    expect([registry.getPanel('p'), registry.getPanel('q')]).toEqual([session, session])
    expect(registry.visibleSessionIds(BOT)).toEqual(['a'])
    // Promotion takes the draft out without calling onEvict.
    expect([registry.getDraft(BOT, 'view'), evicted]).toEqual([undefined, []])
  })

  it('joins the view that its session has already, where only what was chosen wins', () => {
    const { registry, view, turns, session } = promotable()
    const known = registry.getOrCreate(session('a'))
    // The known view has the question already, so just the reply is carried over. The draft's pair
    // source is 'unset' and leaves 'known' in place, while its computer was picked by the user and
    // wins.
    known.transcript.appendToView(turns[0])
    known.pairModelId.value = 'known'
    view.workspaceTargetId.value = 'computer'
    view.workspaceTargetSelectionSource.value = 'user'
    expect(registry.promoteDraft(BOT, 'view', 'a')).toBe(known)
    expect(known.transcript.messages).toEqual(turns)
    expect([known.pairSync === view.pairSync, known.pairModelId.value]).toEqual([false, 'known'])
    expect([known.workspaceTargetId.value, known.workspaceTargetSelectionSource.value]).toEqual([
      'computer',
      'user',
    ])
  })

  it('never shows twice what the run has put there already', () => {
    const { registry, turns, session } = promotable()
    const known = registry.getOrCreate(session('a'))
    known.transcript.replaceHistoryView([asked('question', 'turn', 1), replied('reply', 'turn', 1)])
    // The reply now knows the stored turn and its run, while the question is tied to it by the
    // shared invocation id alone. The two stored rows must be what remains.
    Object.assign(turns[1], { turnId: 'turn', runtimeRunId: 'run' })
    registry.promoteDraft(BOT, 'view', 'a')
    expect(keys(known.transcript.messages)).toEqual(['question', 'reply'])
  })

  // Without a draft nothing is handed over, so the session isn't marked as clientBorn.
  it('is only the session when there was none', () => {
    const { registry } = openRegistry()
    expect(registry.promoteDraft(BOT, 'gone', 'a')).toMatchObject({ sessionId: 'a', clientBorn: false })
  })
})

it('forgets the views of a bot, or all', () => {
  const { registry, evicted, session, draft } = openRegistry()
  registry.bindPanel('p', session('a'), true)
  registry.getOrCreate(draft())
  const other = registry.getOrCreate(session('a', 'other'))
  registry.setActivityStreamCoverage(BOT, true)
  // Views go in the order in which they were created. The other bot's session has the same id and
  // stays.
  registry.resetBot(BOT)
  expect(evicted).toEqual(['session:bot:a', 'draft:bot:view'])
  expect([registry.entries(), registry.getPanel('p')]).toEqual([[other], undefined])
  expect(registry.isActivityStreamCovered(BOT)).toBe(false)
  registry.resetAll()
  expect(registry.entries()).toEqual([])
})

it('ends a reset although panels on screen open their chat anew meanwhile', () => {
  let opened = 0
  const { registry, session } = openRegistry({
    onEvict: () => {
      // A reset that walked the live map would meet each view that is added here and never end.
      // The throw turns such a loop into a failed test, and a count of 1 shows that the new view
      // was not visited.
      if (++opened > 50) throw new Error('endless reset')
      registry.bindPanel('p', session(`anew-${opened}`), true)
    },
  })
  registry.bindPanel('p', session('a'), true)
  registry.resetAll()
  expect(opened).toBe(1)
})
