/*
 * Checks the tracker of first messages through its public methods alone, from begin to finish or
 * reset. A new tracker and an empty `shown` precede each test, so no entries carry over. The
 * reveal callback appends the invocation id to `shown`, which makes both the number and the order
 * of reveals visible.
 */
import { beforeEach, expect, it } from 'vitest'
import { computed } from 'vue'
import { createFirstSendTracker, type FirstSendTracker } from './first-send'

const target = { botId: 'bot', viewId: 'view' }
let firstSend: FirstSendTracker
let shown: string[]

beforeEach(() => {
  firstSend = createFirstSendTracker()
  shown = []
})
const begin = (invocationId: string, viewId = 'view') =>
  firstSend.begin({ botId: 'bot', viewId }, invocationId, 'folder', () => shown.push(invocationId))

it('follows the message until the server has confirmed it, and shows it again then', () => {
  // Read before and after the confirmation, so it also proves that changes to an entry reach
  // computed values.
  const isTentative = computed(() => firstSend.isSessionTentative('session'))
  begin('a')
  expect(firstSend.awaitingConfirmationIds()).toEqual(['a'])
  expect(firstSend.requestedWorkdirFor('a')).toBe('folder')
  firstSend.accept('a')
  firstSend.admit('a', 'session', 'folder')
  // The first session wins: this second call changes neither session nor folder.
  firstSend.admit('a', 'second', 'other')
  expect(firstSend.entryFor(target)).toMatchObject({
    accepted: true,
    sessionId: 'session',
    workdirId: 'folder',
  })
  expect([isTentative.value, firstSend.isAwaitingConfirmation('a')]).toEqual([true, true])

  firstSend.reveal('a')
  // The explicit reveal and the first confirm each run the callback, hence 'a' twice; the second
  // confirm finds nothing awaiting and shows nothing.
  expect([firstSend.confirm('a'), firstSend.confirm('a'), shown]).toEqual([true, false, ['a', 'a']])
  expect([isTentative.value, firstSend.isConfirmed('a'), firstSend.awaitingConfirmationIds()]).toEqual([
    false,
    true,
    [],
  ])
  firstSend.finish('a')
  expect([firstSend.entryFor(target), firstSend.isConfirmed('a')]).toEqual([undefined, false])
})

it('counts a message as sent twice only until it is confirmed', () => {
  begin('a')
  firstSend.markResent('a')
  expect(firstSend.isResent('a')).toBe(true)
  firstSend.confirm('a')
  expect(firstSend.isResent('a')).toBe(false)
})

it('follows one message for each view', () => {
  begin('a')
  begin('b', 'other')
  // Same bot and view as 'a', so 'c' replaces it, while 'b' in the other view stays.
  begin('c')
  expect(firstSend.entryFor(target)?.invocationId).toBe('c')
  expect([firstSend.confirm('a'), firstSend.confirm('b'), shown]).toEqual([false, true, ['b']])
  firstSend.reset()
  expect([firstSend.confirm('c'), firstSend.entryFor(target)]).toEqual([false, undefined])
})
