/*
 * Drives `connectWebSocket` with sockets, tickets and time that the tests control. `connect` puts
 * each socket that the connection opens into `sockets`, where `last` finds the current one; a test
 * then opens it, drops it or lets it receive frames, and compares what was sent. Timers are fake,
 * so waits between attempts pass only when a test advances them. Since a ticket arrives by
 * promise, `settle` has to run after `connect` before there is a socket to open.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ChatClientFrame, ChatServerFrame } from '@/store/chat/types'
import { connectWebSocket } from './useChat.ws'

/**
 * Stands in for a browser's socket and changes state only when a test says so. The numbers follow
 * the WebSocket standard: 0 connecting, 1 open, 2 closing, 3 closed.
 */
class FakeSocket extends EventTarget {
  readonly OPEN = 1
  readyState = 0
  readonly sent: string[] = []

  constructor(readonly address: string) {
    super()
  }

  /**
   * The state changes before the event, as in a browser, so a listener that sends at once finds
   * the socket open.
   */
  open() {
    this.readyState = 1
    this.dispatchEvent(new Event('open'))
  }

  /**
   * A text goes out as it is, which lets a test send something that isn't JSON.
   */
  receive(frame: object | string) {
    const data = typeof frame === 'string' ? frame : JSON.stringify(frame)
    this.dispatchEvent(new MessageEvent('message', { data }))
  }

  drop() {
    this.readyState = 3
    this.dispatchEvent(new Event('close'))
  }

  /**
   * Records without looking at the state, so a frame sent to a socket that isn't open would show
   * up in `sent`.
   */
  send(text: string) {
    this.sent.push(text)
  }

  /**
   * Goes no further than closing and fires no event; a test that wants the close to finish calls
   * `drop`.
   */
  close() {
    this.readyState = 2
  }
}

let sockets: FakeSocket[]
let received: ChatServerFrame[]
let addTicket: (address: string) => Promise<string>
let ticket: number

beforeEach(() => {
  vi.useFakeTimers()
  sockets = []
  received = []
  ticket = 0
  // Counts up, so every attempt that asks for a ticket gets an address of its own.
  addTicket = async (address) => `${address}&ticket=${++ticket}`
})
afterEach(() => vi.useRealTimers())

/**
 * Advances the clock by nothing, but lets pending promises run, such as the one for the ticket.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)
const last = () => sockets.at(-1)!

const record = (frame: ChatServerFrame) => {
  received.push(frame)
}

function connect(onStreamEvent = record) {
  return connectWebSocket(' bot ', onStreamEvent, {
    // Looks the variable up at each call instead of passing its value, so a test can replace
    // `addTicket` while the connection is running.
    addTicket: (address) => addTicket(address),
    open: (address) => {
      sockets.push(new FakeSocket(address))
      return last() as unknown as WebSocket
    },
  })
}

async function connected() {
  const handle = connect()
  await settle()
  last().open()
  return handle
}

/**
 * 1000 ms is the first wait. It suffices for each call, also for a second one in the same test,
 * because a successful opening sets the wait back.
 */
async function reconnect() {
  last().drop()
  await vi.advanceTimersByTimeAsync(1000)
  last().open()
}

const message = (invocation_id: string, fields = {}): ChatClientFrame => ({
  type: 'message',
  invocation_id,
  composer_scope: 'chat',
  text: 'Hello',
  ...fields,
})
const approval = (control_id: string): ChatClientFrame => ({
  type: 'tool_approval_response',
  session_id: 'session',
  run_id: 'run',
  decision_id: 'decision',
  control_id,
  decision: 'approve',
})
const subscribe: ChatClientFrame = { type: 'runtime_subscribe', session_id: 'session' }

/** What a socket was given to send, by the id or the kind of each frame. */
const sentOn = (socket: FakeSocket) =>
  socket.sent
    .map((text) => JSON.parse(text))
    .map((frame) => frame.invocation_id ?? frame.control_id ?? frame.type)

describe('a request', () => {
  it('waits for the socket, and goes out once, before everything else that waited', async () => {
    const handle = connect()
    // Sent from within `onOpen`, so it shows where a listener's own frames come in the order:
    // after all that waited.
    handle.onOpen = () => handle.send({ type: 'runtime_unsubscribe', session_id: 'session' })
    handle.send(subscribe)
    handle.send(message('a'))
    await settle()
    last().open()
    // The subscription was sent before the message and yet goes out after it: requests that await
    // an answer come first, then the other waiting frames.
    expect(sentOn(last())).toEqual(['a', 'runtime_subscribe', 'runtime_unsubscribe'])
  })

  it('goes out again, unchanged, with each opening until it is answered', async () => {
    const handle = await connected()
    handle.send(message('a'))
    handle.send(approval('b'))
    handle.send(subscribe)
    const [first] = last().sent
    await reconnect()
    // The subscription went out once and isn't repeated, unlike the message and the approval,
    // which are still without an answer. Whoever needs it after a new opening has to send it
    // again.
    expect(sentOn(last())).toEqual(['a', 'b'])
    expect(last().sent[0]).toBe(first)

    // The acknowledgement names `b`, so only `a` is left to repeat.
    last().receive({ type: 'control_ack', control_id: 'b', applied: true })
    await reconnect()
    expect(sentOn(last())).toEqual(['a'])
  })

  it('is not lost to a socket that is about to close', async () => {
    const handle = await connected()
    // The socket is closing but its close event hasn't come yet, the moment in which a frame could
    // be handed over and vanish.
    last().readyState = 2
    handle.send(message('a'))
    handle.send(subscribe)
    expect(last().sent).toEqual([])
    await reconnect()
    // Here the subscription does go out on the new socket, because it was never given to the old
    // one.
    expect(sentOn(last())).toEqual(['a', 'runtime_subscribe'])
  })

  // The third column says whether the frame settles the request. An `error` does so by its
  // `invocation_id` but not by a `request_id`, and news about the session doesn't even with the
  // right id.
  it.each([
    ['run_accepted', 'invocation_id', true],
    ['run_rejected', 'invocation_id', true],
    ['command_result', 'invocation_id', true],
    ['command_error', 'invocation_id', true],
    ['error', 'invocation_id', true],
    ['error', 'request_id', false],
    ['session_created', 'invocation_id', false],
    ['model_preference_settled', 'invocation_id', false],
  ])('"%s" with its %s answers it: %s', async (type, field, isAnswer) => {
    const handle = await connected()
    handle.send(message('a'))
    last().receive({ type, [field]: 'a' })
    await reconnect()
    expect(sentOn(last())).toEqual(isAnswer ? [] : ['a'])
  })

  it('is answered before anybody hears of it', async () => {
    // Closing reports what is still open, so empty lists inside the listener show that the request
    // was settled before the listener ran.
    const handle = connect(() =>
      expect(handle.close()).toEqual({ invocationIds: [], controlIds: [], untransmittedIds: [] }),
    )
    await settle()
    last().open()
    handle.send(message('a'))
    // A failing expectation inside the listener wouldn't reach the test, as the connection catches
    // it and logs it. So the log is what gets checked.
    vi.spyOn(console, 'error')
    last().receive({ type: 'run_accepted', invocation_id: 'a' })
    expect(console.error).not.toHaveBeenCalled()
  })

  it('can be forgotten', async () => {
    const handle = await connected()
    handle.send(message('a'))
    handle.send(message('b'))
    // The id is trimmed, and an empty one forgets nothing: `b` is still repeated.
    handle.forget(' a ')
    handle.forget('')
    await reconnect()
    expect(sentOn(last())).toEqual(['b'])
  })
})

describe('a message that made its session', () => {
  it.each([
    ['names it from then on', message('a', { text: 'Say "hi"' }), 'made'],
    ['names it in place of an empty one', message('a', { session_id: ' ' }), 'made'],
    ['stays with the one it had', message('a', { session_id: 'own' }), 'own'],
    [
      'is no retry',
      { type: 'retry_message', invocation_id: 'a', session_id: 'own', turn_id: 'turn' } as const,
      'own',
    ],
  ])('%s', async (_, frame, expected) => {
    const handle = await connected()
    handle.send(frame)
    handle.bindSession('a', ' made ')
    // The first binding holds; a later one with another session changes nothing.
    handle.bindSession('a', 'another')
    // Binding sends nothing by itself. It changes what the next opening repeats.
    expect(last().sent).toHaveLength(1)
    await reconnect()
    // Compares the whole frame, so the quotes in the first case's text must survive the change of
    // the session.
    expect(JSON.parse(last().sent[0]!)).toEqual({ ...frame, session_id: expected })
  })
})

describe('a connection that fails', () => {
  it('is tried again after longer and longer waits, with a fresh ticket each time', async () => {
    connect()
    await settle()
    // Each wait is one and a half times the last, up to 10 seconds: 7593.75 would lead to
    // 11390.625, which is cut to 10000.
    for (const wait of [1000, 1500, 2250, 3375, 5062.5, 7593.75, 10_000, 10_000]) {
      const attempts = sockets.length
      last().drop()
      // Stops one millisecond short of the wait to show that nothing happens early. For 5062.5
      // that is 5061, and the next step reaches 5062.
      await vi.advanceTimersByTimeAsync(Math.floor(wait) - 1)
      expect(sockets).toHaveLength(attempts)
      await vi.advanceTimersByTimeAsync(1)
      expect(sockets).toHaveLength(attempts + 1)
    }
    expect(new Set(sockets.map(({ address }) => address)).size).toBe(sockets.length)
    last().open()
    await reconnect()
    expect(last().readyState).toBe(1)
  })

  it('is tried again when there was no ticket for it', async () => {
    // The first attempt fails before a socket exists, so there is no close event to start the next
    // one; the failed ticket has to do it.
    addTicket = () => Promise.reject(new Error('offline'))
    connect()
    await settle()
    addTicket = async (address) => address
    await vi.advanceTimersByTimeAsync(1000)
    expect(sockets).toHaveLength(1)
  })

  it('says so, and says when it is back', async () => {
    const handle = await connected()
    const log: unknown[] = []
    // Both listeners are set after the first opening, so the log begins with the loss. They also
    // show that `connected` has already changed when they are called.
    handle.onOpen = () => log.push(handle.connected)
    handle.onClose = () => log.push(handle.connected)
    await reconnect()
    expect(log).toEqual([false, true])
  })
})

describe('closing', () => {
  it('reports the requests that nobody will answer any more', async () => {
    const handle = await connected()
    handle.send(message('answered'))
    last().receive({ type: 'run_accepted', invocation_id: 'answered' })
    handle.send(message('a'))
    handle.send(approval('b'))
    handle.abort('run', 'session', ' c ')
    // The stop counts as a control request under its trimmed id. Nothing is listed as
    // untransmitted, since the socket was open for all of them.
    expect(handle.close()).toEqual({ invocationIds: ['a'], controlIds: ['b', 'c'], untransmittedIds: [] })
    expect(handle.close()).toEqual({ invocationIds: [], controlIds: [], untransmittedIds: [] })
  })

  it('ends the connection for good', async () => {
    const handle = await connected()
    const socket = last()
    handle.close()
    expect(handle.connected).toBe(false)
    // After closing, each direction is tried: a frame to send, a frame that arrives and a dropped
    // socket that would otherwise be followed by a new one.
    handle.send(message('late'))
    socket.receive({ type: 'session_created' })
    socket.drop()
    await vi.advanceTimersByTimeAsync(60_000)
    expect([sockets.length, socket.sent, received]).toEqual([1, [], []])
  })

  it('leaves a ticket unused that arrives too late', async () => {
    // Closes while the ticket is still on its way; the time that follows lets it arrive.
    connect().close()
    await vi.advanceTimersByTimeAsync(60_000)
    expect(sockets).toEqual([])
  })
})

it('goes on after what it can not read, and after a listener that fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const onStreamEvent = vi.fn(() => {
    throw new Error('broken view')
  })
  connect(onStreamEvent)
  await settle()
  last().open()
  // Broken JSON, JSON that is no record, and a record of an unknown type: none of them reaches the
  // listener.
  for (const frame of ['{', '7', '{"type":"surprise"}']) last().receive(frame)
  last().receive({ type: 'session_created', session_id: 'a' })
  last().receive({ type: 'session_created', session_id: 'b' })
  // The second call shows that the listener's failure on the first frame didn't end the reading.
  expect(onStreamEvent).toHaveBeenCalledTimes(2)
})

it('sends no stop that names nothing', async () => {
  const handle = await connected()
  handle.abort('run', ' ', 'control')
  expect(last().sent).toEqual([])
})

it('needs a bot', () => {
  // Thrown at once and not as a rejection, before a ticket or a socket is asked for.
  expect(() => connectWebSocket(' ', () => {})).toThrow('bot id is required')
})
