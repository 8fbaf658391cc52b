import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { delta, runView, snapshot, written } from '../chat.fixtures'
import { type ChatRealtimeController, createChatRealtimeController } from './realtime'
import type { ChatServerFrame, SessionActivityEvent } from '../types'

/** What the controller reported, in words. */
let log: string[]
let chat: ChatRealtimeController
let sockets: ReturnType<typeof fakeSocket>[]
let finishHistory: () => void
let attempt: (signal: AbortSignal) => Promise<void>
let sendActivity: (event: SessionActivityEvent) => void
let endActivity: () => void

function fakeSocket(botId: string, receive: (frame: ChatServerFrame) => void) {
  const sent: string[] = []
  const socket = {
    botId,
    receive,
    sent,
    connected: false,
    onOpen: undefined as (() => void) | undefined,
    onClose: undefined as (() => void) | undefined,
    onTrouble: undefined as ((kind: 'unreachable' | 'dead') => void) | undefined,
    send: (frame: { type: string }) => void sent.push(frame.type),
    abort: (runId: string) => void sent.push(`abort ${runId}`),
    forget() {},
    reconnectNow() {},
    withdraw: () => false,
    bindSession() {},
    isWaiting: false,
    close: () => ({ invocationIds: ['lost'], controlIds: [], untransmittedIds: [] }),
    open() {
      socket.connected = true
      socket.onOpen?.()
    },
  }
  return socket
}

beforeEach(() => {
  vi.useFakeTimers()
  log = []
  sockets = []
  chat = createChatRealtimeController(
    {
      onWebSocketEvent: (botId, { type }) => log.push(`${botId}: ${type}`),
      prepareSessionRuntime: (_bot, _session, commit) =>
        new Promise((resolve, reject) => {
          finishHistory = () => void commit(() => log.push('history')).then(resolve, reject)
        }),
      onRuntimeProjection: (_bot, session, { current, reconnected }) =>
        log.push(`${session} at ${current.seq}${reconnected ? ' after a gap' : ''}`),
      onBotSessionsActivityEvent: (botId, { type }) => log.push(`${botId}: ${type}`),
      onWebSocketClosed: (botId) => log.push(`${botId} closed`),
      onActivityStreamCoverageChanged: (botId, isCovered) => log.push(`${botId} covered: ${isCovered}`),
      onRequestsAbandoned: (botId, { invocationIds }) => log.push(`${botId} lost ${invocationIds.join()}`),
    },
    {
      connectWebSocket(botId, receive) {
        sockets.push(fakeSocket(botId, receive))
        return sockets.at(-1)!
      },
      streamBotSessionsActivityEvents: (_bot, _signal, onEvent) =>
        new Promise((resolve) => {
          sendActivity = onEvent
          endActivity = resolve
        }),
      useRetryingStream: () => ({ start: (run) => void (attempt = run), stop() {} }),
    },
  )
})
afterEach(() => vi.useRealTimers())

const settle = () => vi.advanceTimersByTimeAsync(20)

async function follow() {
  chat.startWebSocket('bot')
  sockets[0]!.open()
  chat.startSessionRuntime('bot', 'session')
  chat.startSessionRuntime('bot', 'session')
  await settle()
}

it('puts the first history page under the live run, whichever comes first', async () => {
  await follow()
  expect(sockets[0]!.sent).toEqual(['runtime_subscribe'])
  finishHistory()
  await settle()
  expect(log).toEqual([])
  sockets[0]!.receive(snapshot(1))
  sockets[0]!.receive(delta(2, written('more')))
  await settle()
  expect(log).toEqual(['history', 'session at 1', 'session at 2'])
  sockets[0]!.receive(snapshot(9, runView()))
  expect(log.at(-1)).toBe('session at 9 after a gap')
})

it('shows the history after 8 s without a live run', async () => {
  await follow()
  finishHistory()
  await vi.advanceTimersByTimeAsync(7900)
  expect(log).toEqual([])
  await vi.advanceTimersByTimeAsync(200)
  expect(log).toEqual(['history'])
})

it('drops the history of a session that is no longer followed', async () => {
  await follow()
  finishHistory()
  chat.stopSessionRuntime('bot', 'session')
  await settle()
  expect(log).toEqual([])
  expect(sockets[0]!.sent).toEqual(['runtime_subscribe', 'runtime_unsubscribe'])
})

it('has one line, hears nothing more of the last one, and says what was lost with it', () => {
  chat.startWebSocket('one')
  const [first] = sockets
  expect(chat.ensureWebSocket('one')).toBe(true)
  expect(sockets).toHaveLength(1)
  first!.open()
  expect(chat.abortWebSocketRun('run', 'two', 'session', 'control')).toBe(false)
  expect(chat.abortWebSocketRun('run', 'one', 'session', 'control')).toBe(true)

  chat.sendWebSocketMessage('two', { type: 'runtime_unsubscribe', session_id: 'session' })
  first!.receive({ type: 'error' })
  first!.onClose?.()
  expect(log).toEqual(['one lost lost'])
  expect(chat.abortWebSocketRun('run', 'two', 'session', 'control')).toBe(false)
})

it('worries nobody about a connection that never opened', () => {
  chat.startWebSocket('bot')
  sockets[0]!.onClose?.()
  expect(log).toEqual([])
  sockets[0]!.open()
  sockets[0]!.onClose?.()
  expect(log).toEqual(['bot closed'])
})

it('tells whether the activity of a bot is covered, and ends its compactions with each attempt', async () => {
  chat.startBotSessionsActivityStream('bot')
  const signal = new AbortController().signal
  const run = attempt(signal)
  sendActivity({ type: 'activity_ready', cache_invalidation: true })
  endActivity()
  await run
  sendActivity({ type: 'session_touched' })
  expect(log).toEqual([
    'bot covered: false',
    'bot covered: true',
    'bot: activity_ready',
    'bot covered: false',
    'bot: session_compaction',
  ])
})

it('ends the compactions also when it follows the activity anew after a dead line', () => {
  chat.startWebSocket('bot')
  chat.startBotSessionsActivityStream('bot')
  log = []
  sockets[0]!.onTrouble?.('dead')
  expect(log).toEqual(['bot covered: false', 'bot: session_compaction', 'bot covered: false'])
})
