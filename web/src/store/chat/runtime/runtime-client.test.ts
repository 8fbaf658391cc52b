/*
 * Drives a runtime client by hand and checks the frames it sends, the changes it reports and the
 * projection it holds. The injected `scheduleFrame` only queues its callback, so batched deltas
 * stay unreported until `nextFrame` runs the queue. Cases that begin with `follow` start from a
 * connected client at a known number with both logs emptied, so what they find there was caused by
 * their own steps.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { delta, runView, snapshot, steer, text, userTurn, written } from '../chat.fixtures'
import { createRuntimeClient, defaultScheduleFrame, type RuntimeProjectionChange } from './runtime-client'
import type { ChatClientFrame } from '../types'

let sent: ChatClientFrame[]
let reports: (RuntimeProjectionChange & { sessionId: string })[]
let frames: (() => void)[]
let client: ReturnType<typeof createRuntimeClient>

beforeEach(() => {
  sent = []
  reports = []
  frames = []
  client = createRuntimeClient({
    send: (frame) => sent.push(frame),
    onProjection: (sessionId, change) => reports.push({ sessionId, ...change }),
    scheduleFrame: (callback) => frames.push(callback),
  })
})

/**
 * `splice(0)` empties the queue before any callback runs, so a flush scheduled meanwhile waits for
 * the next call.
 */
const nextFrame = () => frames.splice(0).forEach((callback) => callback())
const subscription = (cursor?: { epoch: string; seq: number }) => ({
  type: 'runtime_subscribe',
  session_id: 'session',
  ...(cursor && { cursor }),
})

/** A session that is followed, up to the given number. */
function follow(seq: number, run = runView({ messages: [text(0, '')] })) {
  // Connecting first means that `subscribe` sends the request itself. The snapshot then ends the
  // wait for it; until that, deltas would be ignored.
  client.onConnected()
  client.subscribe('session')
  client.handleEvent(snapshot(seq, run))
  sent = []
  reports = []
}

const shown = () => client.projection('session')?.transcript.turns.at(-1)?.messages

describe('a reply that is being written', () => {
  it('is reported once per frame of the display', () => {
    follow(4)
    const before = client.projection('session')
    for (const seq of [5, 6, 7]) client.handleEvent(delta(seq, written(`${seq} `)))
    expect(reports).toEqual([])
    // Waiting deltas are collected beside the projection, so readers keep getting the very same
    // object until the report.
    expect(client.projection('session')).toBe(before)

    nextFrame()
    expect(reports).toHaveLength(1)
    // The batch keeps the projection at 4 as its base and replaces its event with each delta, so
    // one report spans 4 to 7.
    expect(reports[0]).toMatchObject({ previous: { seq: 4 }, current: { seq: 7 }, event: { seq: 7 } })
    expect(shown()).toEqual([text(0, '5 6 7 ')])
  })

  it.each([
    ['an input', { user_turn_upserts: [userTurn('other')] }],
    ['a steer', { steer_turn_upserts: [steer('item')] }],
    ['a new run with its request', { current_run_view: runView({ request_user_turn: userTurn('turn') }) }],
  ])('shows at once together with %s', (_, change) => {
    follow(4)
    client.handleEvent(delta(5, written('before')))
    client.handleEvent(delta(6, change))
    expect(reports.map(({ previous, current }) => [previous.seq, current.seq])).toEqual([[4, 6]])
    // The flush that delta 5 scheduled is still queued, but delta 6 took the whole batch with it,
    // so nothing is left to report.
    nextFrame()
    expect(reports).toHaveLength(1)
  })

  it('arrives whole and in order, however long it is, and touches nothing that was finished', () => {
    follow(0, runView({ messages: [text(0, 'finished'), text(1, '')] }))
    const [finished] = shown()!
    const pieces = Array.from({ length: 10_000 }, (_, index) => `${index} `.padEnd(20, '.'))
    pieces.forEach((piece, index) => {
      client.handleEvent(delta(index + 1, written(piece, 1)))
      // The first batch holds one delta and the later ones three, so text must join correctly both
      // within a batch and across reports.
      if (index % 3 === 0) nextFrame()
    })
    nextFrame()
    expect(shown()).toEqual([text(0, 'finished'), text(1, pieces.join(''))])
    expect(shown()![0]).toBe(finished)
    expect(sent).toEqual([])
  })
})

describe('a delta that does not follow', () => {
  it.each([
    ['skips a number', delta(6)],
    ['belongs to another epoch', delta(5, {}, { epoch: 'next' })],
    ['was lost on the way', { type: 'runtime_dropped', session_id: 'session' } as const],
  ])('asks for a fresh snapshot when it %s, and waits for it', (_, frame) => {
    follow(4)
    client.handleEvent(frame)
    // Delta 5 would continue number 4, yet it is ignored because a snapshot is awaited. The
    // repeated frame after it adds no second request for the same reason.
    client.handleEvent(delta(5, written('late')))
    client.handleEvent(frame)
    nextFrame()
    expect(sent).toEqual([subscription({ epoch: 'epoch', seq: 4 })])
    expect(reports).toEqual([])

    // A snapshot is taken whatever its number: the server may have started over.
    client.handleEvent(snapshot(2, runView({ messages: [text(0, 'fresh')] })))
    client.handleEvent(delta(3, written(' and on')))
    nextFrame()
    expect(shown()).toEqual([text(0, 'fresh and on')])
  })

  it('is a repeat, and changes nothing', () => {
    follow(4)
    client.handleEvent(delta(5, written('once')))
    client.handleEvent(delta(5, written('once')))
    // With 5 waiting in the batch, both 5 and 4 are at or below the newest number. That makes them
    // repeats, not gaps, so no snapshot is requested.
    client.handleEvent(delta(4, written('old')))
    nextFrame()
    expect(shown()).toEqual([text(0, 'once')])
    expect(sent).toEqual([])
  })
})

describe('a snapshot nobody asked for', () => {
  it.each([
    ['is older than what is on screen', snapshot(4, null), 'ab'],
    ['is older than what is about to be', snapshot(5, null), 'ab'],
    ['begins another epoch', snapshot(1, runView({ messages: [text(0, 'new')] }), { epoch: 'next' }), 'new'],
  ])('that %s', (_, frame, expected) => {
    follow(4)
    client.handleEvent(delta(5, written('a')))
    client.handleEvent(delta(6, written('b')))
    // The newest number is 6, counting the waiting deltas. Snapshot 5 is above the reported 4 but
    // still dropped, or it would discard the waiting text. In another epoch numbers can't be
    // compared, so snapshot 1 is taken and the batch goes.
    client.handleEvent(frame)
    nextFrame()
    expect(shown()).toEqual([text(0, expected)])
    expect(sent).toEqual([])
  })
})

it('leaves a snapshot alone that says what is on screen already', () => {
  follow(4)
  client.handleEvent(snapshot(4, null))
  expect(reports).toEqual([])
})

describe('the subscriptions', () => {
  it('go out with each opening, from where they stand', () => {
    // Subscribing while disconnected sends nothing but is remembered, and an empty id is refused.
    // Each opening then requests every remembered session, with a cursor only where a snapshot has
    // supplied an epoch.
    client.subscribe('session')
    client.subscribe('')
    expect(sent).toEqual([])
    client.onConnected()
    client.handleEvent(snapshot(4))
    client.subscribe('session')
    client.onDisconnected()
    client.subscribe('other')
    client.onConnected()
    expect(sent).toEqual([
      subscription(),
      subscription({ epoch: 'epoch', seq: 4 }),
      { ...subscription(), session_id: 'other' },
    ])
  })

  it('end quietly, and remember their place', () => {
    follow(4)
    client.handleEvent(delta(5, written('lost')))
    client.unsubscribe('session')
    nextFrame()
    client.handleEvent(snapshot(9))
    expect(reports).toEqual([])
    // Delta 5 was dropped unreported, so the place is still 4. Naming 5 later would claim text
    // that was never shown.
    expect(client.projection('session')).toMatchObject({ epoch: 'epoch', seq: 4, currentRunView: null })
    expect(client.projection('session')!.transcript.turns).toEqual([])

    client.subscribe('session')
    expect(sent).toEqual([
      { type: 'runtime_unsubscribe', session_id: 'session' },
      subscription({ epoch: 'epoch', seq: 4 }),
    ])
  })

  it('start afresh when a session is shown again at once', () => {
    follow(4)
    client.handleEvent(delta(5, written('lost')))
    client.unsubscribe('session')
    client.subscribe('session')
    // The flush from before the switch still runs and finds the session subscribed again. Only the
    // batch's removal in `unsubscribe` keeps the old text from being reported.
    nextFrame()
    expect(reports).toEqual([])
  })

  it('survive a socket that refuses them', () => {
    const send = vi.fn(() => {
      throw new Error('closed')
    })
    const unlucky = createRuntimeClient({ send, onProjection: () => {} })
    unlucky.onConnected()
    unlucky.subscribe('session')
    unlucky.onConnected()
    // The first opening has no subscriptions to send. The failed send leaves the session
    // subscribed, so the second opening tries it again.
    expect(send).toHaveBeenCalledTimes(2)
  })

  it('are all forgotten by a reset', () => {
    follow(4)
    client.handleEvent(delta(5, written('lost')))
    client.reset()
    nextFrame()
    client.onConnected()
    expect([reports, sent, client.projection('session')]).toEqual([[], [], undefined])
  })
})

it('shows the other sessions when the handling of one fails', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const seen: string[] = []
  const busy = createRuntimeClient({
    send: () => {},
    scheduleFrame: (callback) => frames.push(callback),
    onProjection: (sessionId, { event }) => {
      // Snapshots are reported directly from `handleEvent`, where an exception would reach the
      // caller. Only the deltas go through the flush, which catches errors per session.
      if (event.type === 'runtime_snapshot') return
      seen.push(sessionId)
      if (sessionId === 'a') throw new Error('broken view')
    },
  })
  for (const session_id of ['a', 'b']) {
    busy.subscribe(session_id)
    busy.handleEvent(snapshot(1, runView(), { session_id }))
    busy.handleEvent(delta(2, written('x'), { session_id }))
  }
  nextFrame()
  expect(seen).toEqual(['a', 'b'])
})

it('goes on following in a window that draws no frames', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.stubGlobal('requestAnimationFrame', () => 1)
  vi.stubGlobal('cancelAnimationFrame', () => {})
  const callback = vi.fn()
  defaultScheduleFrame(callback)
  // The stubbed frame request never calls back, so only the 250 ms timer can run the callback
  // within this second.
  vi.advanceTimersByTime(1000)
  vi.unstubAllGlobals()
  vi.useRealTimers()
  expect(callback).toHaveBeenCalledTimes(1)
})
