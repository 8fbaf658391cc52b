/*
 * Exercises the stream registry with plain calls in place of a socket. The `send` helper tracks a
 * message and writes the end of its wait to `outcomes`, while the registry's only dependency
 * collects finished turns in `finished`. Turns are finished synchronously, but outcomes arrive
 * through promises, so tests await `settled()` before reading them. The cases cover the wait
 * itself, the binding of runs and sessions, stops, and what the registry remembers after a send
 * has ended.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { computed } from 'vue'
import { settled } from '@/utils/time.fixtures'
import {
  type AssistantStreamRegistry,
  createAssistantStreamRegistry,
  type TrackAssistantStreamOptions,
} from './assistant-streams'
import { StopError } from './send-failures'
import type { ChatAssistantTurn } from '../types'

let streams: AssistantStreamRegistry
let finished: ChatAssistantTurn[]
let outcomes: string[]

// A new registry for each test keeps run ids, created sessions and waiting stops from leaking into
// the next.
beforeEach(() => {
  finished = []
  outcomes = []
  streams = createAssistantStreamRegistry({ finishAssistantTurn: (turn) => finished.push(turn) })
})

/**
 * Builds a new object per call, because the registry compares turns by identity. Two sends share a
 * reply only when a test passes the same one.
 */
const reply = (): ChatAssistantTurn => ({
  id: 'reply',
  role: 'assistant',
  messages: [],
  timestamp: '',
  streaming: true,
})

/** Tracks a send and notes how its wait ends. */
function send(invocationId: string, options: Partial<TrackAssistantStreamOptions> = {}) {
  const assistantTurn = options.assistantTurn ?? reply()
  // The wait isn't awaited, so a test can go on while the send is pending. Both endings are
  // handled, which keeps an expected rejection from surfacing as unhandled. The id and turn come
  // after the spread, so `options` can't override them.
  void streams
    .trackAssistantStream({ botId: 'bot', sessionId: 'session', ...options, invocationId, assistantTurn })
    .then(
      () => outcomes.push(`${invocationId} ended`),
      (failure: Error) => outcomes.push(`${invocationId}: ${failure.message}`),
    )
  return assistantTurn
}

describe('the wait', () => {
  it('ends once, after the reply was finished', async () => {
    const turn = send('a')
    streams.resolveAssistantStream('a')
    // The first ending removed the stream, so this late failure finds nothing to reject.
    streams.rejectAssistantStream('a', new Error('late'))
    expect([finished, streams.getAssistantStream('a')]).toEqual([[turn], undefined])
    await settled()
    expect(outcomes).toEqual(['a ended'])
  })

  it('refuses a second send under the same id, and one without', async () => {
    const turn = send('a')
    // This call brings its own reply, yet the first turn must stay registered: the id is checked
    // before anything is stored.
    send('a')
    send('')
    await settled()
    expect(outcomes).toEqual(['a: invocation_id a is already active', ': invocation_id is required'])
    expect(streams.getAssistantStream('a')?.assistantTurn).toBe(turn)
  })

  it('leaves a reply streaming that another send still waits for', () => {
    const assistantTurn = send('a')
    send('b', { assistantTurn })
    // Ending `a` finds `b` with the same turn, so the turn is finished only when `b` goes too.
    streams.discardAssistantStream('a')
    expect(finished).toEqual([])
    streams.discardAssistantStream('b')
    expect(finished).toEqual([assistantTurn])
  })

  it('ends for all at a sign-out, each told before', async () => {
    for (const id of ['a', 'b']) send(id)
    streams.markStopping('b')
    // Each callback runs while its stream is still registered, hence `told true`. The loop is
    // synchronous, so both notes precede the rejections.
    streams.rejectAllStreams(new StopError('dropped'), (id) => {
      outcomes.push(`${id} told ${streams.getAssistantStream(id) !== undefined}`)
    })
    await settled()
    expect(outcomes).toEqual(['a told true', 'b told true', 'a: aborted', 'b: aborted'])
  })
})

describe('a run', () => {
  it('is found by its id, also after the send ended', () => {
    const turn = send('a')
    expect(streams.bindRunId('a', 'run', 'turn')).toEqual({
      invocationId: 'a',
      runId: 'run',
      botId: 'bot',
      sessionId: 'session',
      abortRequested: false,
    })
    expect([turn.turnId, turn.runtimeRunId]).toEqual(['turn', 'run'])
    streams.resolveAssistantStream('a')
    // A bound run id wins over the frame's invocation id. An unknown one yields to it, or is
    // returned itself if there is none.
    expect(streams.invocationIdForEvent({ run_id: 'run', invocation_id: 'other' })).toBe('a')
    expect(streams.invocationIdForEvent({ run_id: 'unknown', invocation_id: 'b' })).toBe('b')
    expect(streams.invocationIdForEvent({ run_id: 'unknown' })).toBe('unknown')
    // The run is still known after the send ended, so its id comes back at once and no stop is
    // left waiting.
    expect(streams.requestAbort('a')).toBe('run')
    expect(streams.bindRunId('a', 'run', '')).toBeUndefined()
  })

  it('that is accepted after its send was stopped has to be stopped too, once', () => {
    send('a')
    // No run is bound yet, so the answer is empty and the stop is stored with the send's bot and
    // session. That record survives the rejection, and the first binding uses it up.
    expect(streams.requestAbort('a')).toBe('')
    streams.rejectAssistantStream('a', new StopError('dropped'))
    const stopped = { botId: 'bot', sessionId: 'session', abortRequested: true }
    expect(streams.bindRunId('a', 'run', 'turn')).toMatchObject(stopped)
    expect(streams.bindRunId('a', 'run', 'turn')).toMatchObject({ botId: '', abortRequested: false })
  })

  it('tells the sender once that its model choice is stored', () => {
    let notices = 0
    send('a', { onModelPreferenceSettled: () => notices++ })
    const frame = { type: 'model_preference_settled', invocation_id: 'a', run_id: 'run' } as const
    // Ignored, as no run is bound yet. The next frame fails on its session. Of the two matching
    // ones, only the first notifies, because the callback is cleared before it is called.
    streams.settleModelPreference({ ...frame, session_id: 'session' })
    streams.bindRunId('a', 'run', 'turn')
    streams.settleModelPreference({ ...frame, session_id: 'other' })
    expect(notices).toBe(0)
    for (let times = 0; times < 2; times++) streams.settleModelPreference({ ...frame, session_id: 'session' })
    expect(notices).toBe(1)
  })
})

it('binds the first message of a new chat to the session that was made for it first', () => {
  send('a', { sessionId: '', composerScope: 'bot:view' })
  send('b', { sessionId: '', botId: 'other' })
  const busy = computed(() => streams.isUnboundComposerStreaming('bot', 'bot:view'))
  expect(busy.value).toBe(true)
  // An empty scope matches every composer of the bot. `b` is left out because it belongs to
  // another bot.
  expect(streams.activeUnboundInvocationIds('bot', '')).toEqual(['a'])
  expect(streams.activeUnboundInvocationIds('bot', 'bot:other')).toEqual([])

  expect(streams.recordCreatedSession('a', 'first')).toBe('first')
  expect(streams.recordCreatedSession('a', 'second')).toBe('first')
  // Recording the session gave the stream a session id, so it no longer counts as unbound.
  expect(busy.value).toBe(false)
  expect(streams.assistantStreamsForSession('bot', 'first')).toHaveLength(1)

  streams.resolveAssistantStream('a')
  expect(streams.createdSessionIdForInvocation('a')).toBe('first')
  streams.forgetCreatedSession('a')
  expect(streams.createdSessionIdForInvocation('a')).toBe('')
})

it('shows a stop until it is settled', () => {
  send('a')
  const stopping = computed(() => streams.isSessionStopping('bot', 'session'))
  expect(stopping.value).toBe(false)
  // The elements are evaluated in order: the first mark takes effect, the second finds the stream
  // already stopping, and only then is the computed value read.
  expect([streams.markStopping('a'), streams.markStopping('a'), stopping.value]).toEqual([true, false, true])
  streams.resolveAssistantStream('a')
  expect(stopping.value).toBe(false)
  send('b')
  streams.markStopping('b')
  streams.clearStopping('b')
  expect(stopping.value).toBe(false)
})

it('forgets everything at the end, but for what still waits', () => {
  send('a')
  streams.bindRunId('a', 'run', 'turn')
  streams.recordCreatedSession('a', 'session')
  // `b` was never tracked, so its stop is stored without a bot or session. Clearing drops it, and
  // the later binding reports no request.
  streams.requestAbort('b')
  streams.clearStreamHistory()
  expect(streams.invocationIdForEvent({ run_id: 'run' })).toBe('run')
  expect(streams.createdSessionIdForInvocation('a')).toBe('')
  expect(streams.bindRunId('b', 'late', 'turn')?.abortRequested).toBe(false)
  expect(streams.getAssistantStream('a')).toBeDefined()
})
