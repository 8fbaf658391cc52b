/*
 * Checks how pages of stored history reach the screen when answers come late, out of order or not
 * at all. Many tests hold each request open and settle it by hand, so that a run, a reset or
 * another request can come in between. The groups follow the ways of reading: refreshing the
 * newest page, the first load with its mask, paging back to earlier messages, and locating one
 * message by its external id. In each of them an answer that no longer fits the view must leave
 * the turns alone.
 */
import { describe, expect, it, vi } from 'vitest'
import { text } from '../chat.fixtures'
import { asked, exchanges, keys, openTranscript, pendingAnswer, replied } from './transcript.fixtures'
import type { LocatedMessages, UITurn } from '../types'

/** A transcript whose history answers when the test says so: one entry for each request. */
function slowTranscript() {
  // The index is the order of the requests, not of the answers: settling `answers[1]` before
  // `answers[0]` lets the later request win.
  const answers: ReturnType<typeof pendingAnswer<UITurn[]>>[] = []
  const fetchMessages = () => {
    const answer = pendingAnswer<UITurn[]>()
    answers.push(answer)
    return answer.promise
  }
  return { answers, ...openTranscript({ fetchMessages }) }
}

/**
 * A commit function for first loads that have no live state to wait for.
 */
const applyAtOnce = async (applyHistory: () => void) => applyHistory()

describe('refreshing', () => {
  it('asks once for everybody who asks together', async () => {
    const { transcript, answers } = slowTranscript()
    const done: string[] = []
    const refreshes = ['a', 'b', 'c'].map((name) => transcript.refreshCurrentSession(() => done.push(name)))
    // The first call reaches its fetch before it returns, so the request is there without any
    // waiting. The other two calls only add their callbacks, which run in that order once the page
    // is shown.
    expect(answers).toHaveLength(1)
    answers[0]!.resolve(exchanges(1, 1))
    await Promise.all(refreshes)
    expect(done).toEqual(['a', 'b', 'c'])
  })

  it('tells everybody when it fails, and can be tried again', async () => {
    const { transcript, answers } = slowTranscript()
    const refreshes = [transcript.refreshCurrentSession(), transcript.refreshCurrentSession()]
    answers[0]!.reject(new Error('offline'))
    const outcomes = await Promise.allSettled(refreshes)
    expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
    // The failed refresh has to be forgotten, or this call would join its rejected promise instead
    // of sending a second request.
    void transcript.refreshCurrentSession()
    expect(answers).toHaveLength(2)
  })

  it('never takes away a reply that ended while the page was on its way', async () => {
    const { transcript, answers, startRun, endRun } = slowTranscript()
    void transcript.refreshCurrentSession()
    startRun({ turn_id: 'turn2', turn_position: 2, messages: [text(0)] })
    endRun()
    const shown = keys(transcript.messages)

    // This call sends nothing itself. It sees that the run has moved on since the page was asked
    // for, and marks the open refresh as overtaken.
    const refresh = transcript.refreshCurrentSession()
    answers[0]!.resolve(exchanges(1, 1))
    // The first page lacks `turn2`, so it is thrown away and the page is read again. That happens
    // only after the answer has been processed, hence the wait; until then the reply must stay on
    // screen.
    await vi.waitFor(() => expect(answers).toHaveLength(2))
    expect(keys(transcript.messages)).toEqual(shown)
    answers[1]!.resolve([...exchanges(1, 1), replied('a2', 'turn2', 2)])
    await refresh
    // The stored `a2` is the reply that is on screen already, so it appears once and under the key
    // that it had while live.
    expect(keys(transcript.messages)).toEqual(['u1', 'a1', ...shown])
  })

  it('keeps the beginning of a chat that has grown beyond a page', async () => {
    const { transcript, answers } = slowTranscript()
    // Each page overlaps the one before and has lost its oldest exchange. Together they must add
    // up to exchanges 1 to 5.
    for (const page of [exchanges(1, 3), exchanges(2, 4), exchanges(3, 5)]) {
      const refresh = transcript.refreshCurrentSession()
      answers.at(-1)!.resolve(page)
      await refresh
    }
    expect(keys(transcript.messages)).toEqual(exchanges(1, 5).map(({ id }) => id))
  })

  it.each(['clearHistoryView', 'prepareForInitialization'] as const)(
    'changes nothing after %s, and does not hold up the next one',
    async (startOver) => {
      const { transcript, answers } = slowTranscript()
      const late = transcript.refreshCurrentSession()
      // Both calls invalidate the open request and forget the shared refresh. The next call
      // therefore sends its own request instead of joining the old one, and the late answer
      // resolves quietly without showing `u1` and `a1`.
      transcript[startOver]()
      const next = transcript.refreshCurrentSession()
      answers[1]!.resolve(exchanges(2, 2))
      await next
      answers[0]!.resolve(exchanges(1, 1))
      await late
      expect(keys(transcript.messages)).toEqual(['u2', 'a2'])
    },
  )

  it('reports which page it showed', async () => {
    let version = 7
    const { transcript, stored } = openTranscript({ historyRefreshToken: () => version })
    const applied = vi.fn()
    transcript.setRefreshAppliedHook(applied)
    stored.push(...exchanges(1, 1))
    const refresh = transcript.refreshCurrentSession()
    // The token is read when the fetch starts, so the hook must get 7 although the version is 8 by
    // the time the page is applied. The time next to it is that of the last turn in the list.
    version = 8
    await refresh
    expect(applied.mock.calls).toEqual([['2024-01-02T03:04:30.000Z', 7]])
  })

  it('asks nothing for a draft', async () => {
    const fetchMessages = vi.fn()
    // Without a session id the refresh returns before it gets to a request.
    await openTranscript({ sessionId: null, fetchMessages }).transcript.refreshCurrentSession()
    expect(fetchMessages).not.toHaveBeenCalled()
  })
})

describe('the first load', () => {
  it('shows nothing old until its page is there', async () => {
    const { transcript, answers } = slowTranscript()
    transcript.replaceMessages(exchanges(1, 1))
    const live = pendingAnswer<void>()
    // The page is there first, but it is applied only when the live state has arrived. Meanwhile
    // the old turns are still in the list; the mask is what makes `visibleMessages` empty.
    const load = transcript.loadInitialMessages(async (applyHistory) => {
      await live.promise
      applyHistory()
    })
    answers[0]!.resolve(exchanges(2, 2))
    await Promise.resolve()
    expect(transcript.visibleMessages.value).toEqual([])
    live.resolve()
    await load
    expect(keys(transcript.visibleMessages.value)).toEqual(['u2', 'a2'])
  })

  it('makes way for a refresh that was asked later and came first', async () => {
    const { transcript, answers } = slowTranscript()
    // The load is request 1 and the refresh is request 2. Once page 2 is shown, page 1 is older
    // than what is on screen and is skipped; applying it could lose the second exchange.
    const load = transcript.loadInitialMessages(applyAtOnce, { mask: false })
    const refresh = transcript.refreshCurrentSession()
    answers[1]!.resolve(exchanges(1, 2))
    await refresh
    answers[0]!.resolve(exchanges(1, 1))
    await load
    expect(keys(transcript.messages)).toEqual(['u1', 'a1', 'u2', 'a2'])
  })

  it('reports its failure and shows what was there', async () => {
    const { transcript, answers } = slowTranscript()
    transcript.replaceMessages(exchanges(1, 1))
    const onError = vi.fn()
    const load = transcript.loadInitialMessages(applyAtOnce, { onError })
    const failure = new Error('offline')
    answers[0]!.reject(failure)
    // The caller gets the very error that `onError` was told. The mask is lifted in either case,
    // so the turns that were never replaced are visible again.
    await expect(load).rejects.toBe(failure)
    expect(onError).toHaveBeenCalledWith(failure)
    expect(keys(transcript.visibleMessages.value)).toEqual(['u1', 'a1'])
  })

  it('lifts only its own mask', async () => {
    const { transcript, answers } = slowTranscript()
    // The second load supersedes the first, which may then no longer clear the flag when it ends.
    // Otherwise the old view would show through while the second page is still on its way.
    const loads = [1, 2].map(() => transcript.loadInitialMessages(applyAtOnce))
    answers[0]!.resolve([])
    await loads[0]
    expect(transcript.loadingMessages.value).toBe(true)
    answers[1]!.resolve([])
    await loads[1]
    expect(transcript.loadingMessages.value).toBe(false)
  })
})

describe('earlier messages', () => {
  it('come page by page to the beginning, and stay through a refresh', async () => {
    const { transcript, stored } = openTranscript()
    // 40 exchanges are 80 turns: 30 from the refresh, then 30 and 20 from the older pages. The
    // short page does not count as the end; only the load after it, which finds nothing, clears
    // `hasMoreOlder`.
    stored.push(...exchanges(1, 40))
    await transcript.refreshCurrentSession()
    expect(await transcript.loadOlderMessages()).toBe(30)
    await transcript.refreshCurrentSession()
    expect(transcript.messages).toHaveLength(60)
    expect(await transcript.loadOlderMessages()).toBe(20)
    expect(keys(transcript.messages)).toEqual(stored.map(({ id }) => id))
    expect(await transcript.loadOlderMessages()).toBe(0)
    expect(transcript.hasMoreOlder.value).toBe(false)
  })

  it('leave no gap when a reply ends while they are on their way', async () => {
    const { transcript, answers } = slowTranscript()
    transcript.replaceMessages(exchanges(3, 5))
    const load = transcript.loadOlderMessages()
    const refresh = transcript.refreshCurrentSession()
    // This page no longer contains exchange 3, the one the older request started from. It has to
    // stay in the list: with another oldest turn the answer for exchanges 1 and 2 would be
    // dropped.
    answers[1]!.resolve(exchanges(4, 6))
    await refresh
    answers[0]!.resolve(exchanges(1, 2))
    await load
    expect(keys(transcript.messages)).toEqual(exchanges(1, 6).map(({ id }) => id))
  })

  it('are looked for past pages that are on screen, also under another key', async () => {
    const shown = exchanges(5, 5)
    // The first two pages hold only `a5` and then `u5`, both on screen already, so the search
    // moves its cursor on and takes the third page.
    const pages = [exchanges(5, 5).slice(1), exchanges(5, 5).slice(0, 1), exchanges(4, 4)]
    const fetchMessages = vi.fn(async () => pages.shift() ?? [])
    const { transcript } = openTranscript({ fetchMessages })
    const user = transcript.createOptimisticUserTurn('Hi')
    // With this turn id the stored `u5` is shown under the optimistic key. The search has to
    // compare stored ids as well as keys, or `u5` would count as new and appear twice.
    user.turnId = 'turn5'
    transcript.appendToView(user)
    transcript.replaceMessages(shown)

    expect(await transcript.loadOlderMessages()).toBe(2)
    expect(keys(transcript.messages)).toEqual(['u4', 'a4', user.id, 'a5'])
  })

  it('end when four pages in a row bring nothing new', async () => {
    let reads = 0
    const shown = exchanges(1, 9)
    // Each read gives one message that is already shown: a1, u2, a2, u3. As the cursor moves every
    // time, nothing but the limit of four pages ends the search.
    const fetchMessages = vi.fn(async () => shown.slice(++reads, reads + 1))
    const { transcript } = openTranscript({ fetchMessages })
    transcript.replaceMessages(shown)
    expect(await transcript.loadOlderMessages()).toBe(0)
    expect(fetchMessages).toHaveBeenCalledTimes(4)
    expect(transcript.hasMoreOlder.value).toBe(false)
  })

  it('are read once at a time, and a failure is told and can be repeated', async () => {
    const { transcript, answers, failures } = slowTranscript()
    transcript.replaceMessages(exchanges(5, 5))
    const load = transcript.loadOlderMessages()
    // While one load is open, a second returns 0 at once and sends no request.
    expect(await transcript.loadOlderMessages()).toBe(0)
    expect(transcript.loadingOlder.value).toBe(true)
    answers[0]!.reject(new Error('offline'))
    // A failure is reported and gives 0 instead of rejecting. It says nothing about the end of the
    // history, so `hasMoreOlder` stays true and the load can be repeated.
    expect(await load).toBe(0)
    expect(failures).toHaveLength(1)
    expect([transcript.loadingOlder.value, transcript.hasMoreOlder.value]).toEqual([false, true])
  })

  it('of the view before are dropped', async () => {
    const { transcript, answers } = slowTranscript()
    transcript.replaceMessages(exchanges(5, 5))
    const load = transcript.loadOlderMessages()
    // The new view makes the open request out of date. Its 0 must not be read as the beginning of
    // the history, which would block paging in the new view.
    transcript.replaceHistoryView(exchanges(8, 8))
    answers[0]!.resolve(exchanges(4, 4))
    expect(await load).toBe(0)
    expect(keys(transcript.messages)).toEqual(['u8', 'a8'])
    expect([transcript.hasMoreOlder.value, transcript.hasLoadedOlder.value]).toEqual([true, false])
  })
})

describe('a message of a channel', () => {
  // The lookup compares exactly, so the blanks have to be gone by the time the turn is on screen.
  const external = asked('u2', 'turn2', 2, { external_message_id: ' wanted ' })

  it('that is on screen is found without asking', async () => {
    const locateMessage = vi.fn()
    const { transcript } = openTranscript({ locateMessage })
    transcript.replaceMessages([external])
    expect(await transcript.locateMessageByExternalId('wanted')).toBe('u2')
    expect(locateMessage).not.toHaveBeenCalled()
  })

  it('is shown with what surrounds it, and stays through a refresh', async () => {
    // The blanks around the target id are trimmed as well, before it is looked up among the turns.
    const found: LocatedMessages = { items: [...exchanges(1, 1), external], target_id: ' u2 ' }
    const { transcript, stored } = openTranscript({ locateMessage: async () => found })
    stored.push(...exchanges(9, 9))
    await transcript.refreshCurrentSession()
    expect(await transcript.locateMessageByExternalId('wanted')).toBe('u2')
    await transcript.refreshCurrentSession()
    expect(keys(transcript.messages)).toEqual(['u1', 'a1', 'u2', 'u9', 'a9'])
  })

  it('stays in its place when earlier messages were on their way', async () => {
    const older = pendingAnswer<UITurn[]>()
    const { transcript } = openTranscript({
      fetchMessages: () => older.promise,
      locateMessage: async () => ({ items: [...exchanges(1, 1), external], target_id: 'u2' }),
    })
    transcript.replaceMessages(exchanges(9, 9))
    const load = transcript.loadOlderMessages()
    // This makes `u1` the oldest turn, while the open request asked for what comes before `u9`.
    // Putting exchange 8 at the top now would place it above exchange 1, so that answer is
    // dropped.
    await transcript.locateMessageByExternalId('wanted')
    older.resolve(exchanges(8, 8))
    await load
    expect(keys(transcript.messages)).toEqual(['u1', 'a1', 'u2', 'u9', 'a9'])
  })

  // The number is how many failures are reported: an empty answer is a normal result, a rejected
  // request is told once. Both resolve to undefined.
  it.each<[string, () => Promise<LocatedMessages>, number]>([
    ['the server does not know', async () => ({ items: [] }), 0],
    ['cannot be asked for', () => Promise.reject(new Error('offline')), 1],
  ])('that %s is nowhere', async (_, locateMessage, told) => {
    const { transcript, failures } = openTranscript({ locateMessage })
    expect(await transcript.locateMessageByExternalId('wanted')).toBeUndefined()
    expect(failures).toHaveLength(told)
  })
})
