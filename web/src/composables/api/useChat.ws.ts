/**
 * The chat socket of one bot. A request that changes something is kept until the server names it in an answer,
 * and goes out again, unchanged, each time the socket opens: the server knows a repeated one by its id.
 */
import { sdkWebSocketUrl, withWsTicket } from '@/lib/api-client'
import { readServerFrame } from '@/store/chat/wire/server-frames'
import type { ChatClientFrame, ChatServerFrame, UnacknowledgedRequests } from '@/store/chat/types'

export interface ChatSocketHandle {
  readonly connected: boolean
  /** Called after each opening, once everything that waited has gone out. */
  onOpen?: () => void
  onClose?: () => void
  send: (frame: ChatClientFrame) => void
  abort: (runId: string, sessionId: string, controlId: string) => void
  /** The request is not sent again. */
  forget: (invocationId: string) => void
  /** Takes back a request that was never transmitted; false when the server may have it. */
  withdraw: (invocationId: string) => boolean
  /** A repeated first message names the session that the first one made, instead of making another. */
  bindSession: (invocationId: string, sessionId: string) => void
  /** Answers the requests that were never acknowledged, and now never will be. */
  close: () => UnacknowledgedRequests
}

export interface ChatSocketTransport {
  /** A ticket opens one socket, so every attempt asks for its own. */
  addTicket: (address: string) => Promise<string>
  open: (address: string) => WebSocket
}

const browserTransport: ChatSocketTransport = {
  addTicket: withWsTicket,
  open: (address) => new WebSocket(address),
}

const FIRST_RECONNECT_DELAY_MS = 1000
const LONGEST_RECONNECT_DELAY_MS = 10_000
const RECONNECT_DELAY_GROWTH = 1.5

const INVOCATION = 'invocation:'
const CONTROL = 'control:'

function requestKey(prefix: string, id: string | undefined): string {
  const trimmed = id?.trim()
  return trimmed ? prefix + trimmed : ''
}

/** Under which a frame is kept until it is acknowledged; the empty text when it isn't kept. */
export function reliableRequestKey(frame: ChatClientFrame): string {
  if ('invocation_id' in frame) return requestKey(INVOCATION, frame.invocation_id)
  if ('control_id' in frame) return requestKey(CONTROL, frame.control_id)
  return ''
}

/** The kept request that a frame answers; the empty text for none. */
export function acknowledgedRequestKey(frame: ChatServerFrame): string {
  switch (frame.type) {
    case 'run_accepted':
    case 'run_rejected':
    case 'command_result':
    case 'command_error':
    case 'error':
      return requestKey(INVOCATION, frame.invocation_id)
    case 'control_ack':
      return requestKey(CONTROL, frame.control_id)
    default:
      return ''
  }
}

export const resolveWebSocketUrl = (botId: string) =>
  sdkWebSocketUrl({ url: '/bots/{bot_id}/web/ws', path: { bot_id: botId } })

interface KeptRequest {
  text: string
  /** A first message that leaves it to the server to make the session. */
  needsSession: boolean
  wasTransmitted: boolean
}

function serialize(frame: ChatClientFrame): KeptRequest {
  const needsSession = frame.type === 'message' && !frame.session_id?.trim()
  const text = JSON.stringify(needsSession ? { ...frame, session_id: undefined } : frame)
  return { text, needsSession, wasTransmitted: false }
}

export function connectWebSocket(
  botId: string,
  onStreamEvent: (frame: ChatServerFrame) => void,
  transport: ChatSocketTransport = browserTransport,
): ChatSocketHandle {
  const bot = botId.trim()
  if (!bot) throw new Error('bot id is required')
  const address = resolveWebSocketUrl(bot)

  const pendingReliableRequests = new Map<string, KeptRequest>()
  let sendQueue: string[] = []
  let socket: WebSocket | undefined
  let isConnected = false
  let closed = false
  let reconnectTimer: ReturnType<typeof setTimeout> | undefined
  let reconnectDelay = FIRST_RECONNECT_DELAY_MS

  async function connect() {
    try {
      const ticketedAddress = await transport.addTicket(address)
      if (!closed) follow(transport.open(ticketedAddress))
    } catch {
      scheduleReconnect()
    }
  }

  function scheduleReconnect() {
    if (closed) return
    reconnectTimer = setTimeout(() => {
      reconnectTimer = undefined
      void connect()
    }, reconnectDelay)
    reconnectDelay = Math.min(reconnectDelay * RECONNECT_DELAY_GROWTH, LONGEST_RECONNECT_DELAY_MS)
  }

  function follow(opened: WebSocket) {
    socket = opened
    opened.addEventListener('open', () => {
      if (socket !== opened) return
      isConnected = true
      reconnectDelay = FIRST_RECONNECT_DELAY_MS
      for (const request of pendingReliableRequests.values()) transmit(opened, request)
      while (sendQueue.length > 0 && canTransmit()) opened.send(sendQueue.shift()!)
      handle.onOpen?.()
    })
    opened.addEventListener('message', ({ data }) => {
      if (socket === opened) receive(data)
    })
    opened.addEventListener('close', () => {
      if (socket === opened) {
        socket = undefined
        isConnected = false
      }
      try {
        handle.onClose?.()
      } finally {
        scheduleReconnect()
      }
    })
  }

  // An open socket that is about to close takes a text and drops it without a word.
  const canTransmit = () => isConnected && socket?.readyState === socket?.OPEN

  function transmit(to: WebSocket, request: KeptRequest) {
    request.wasTransmitted = true
    to.send(request.text)
  }

  function receive(data: unknown) {
    const frame = readServerFrame(data)
    if (!frame) return
    const answered = acknowledgedRequestKey(frame)
    if (answered) pendingReliableRequests.delete(answered)
    try {
      onStreamEvent(frame)
    } catch (error) {
      console.error(`Failed to handle the chat frame "${frame.type}":`, error)
    }
  }

  const handle: ChatSocketHandle = {
    get connected() {
      return isConnected
    },
    send(frame) {
      if (closed) return
      const request = serialize(frame)
      const key = reliableRequestKey(frame)
      if (key) pendingReliableRequests.set(key, request)
      if (canTransmit()) transmit(socket!, request)
      else if (!key) sendQueue.push(request.text)
    },
    abort(runId, sessionId, controlId) {
      const [run_id, session_id, control_id] = [runId.trim(), sessionId.trim(), controlId.trim()]
      if (run_id && session_id && control_id) handle.send({ type: 'abort', run_id, session_id, control_id })
    },
    forget(invocationId) {
      pendingReliableRequests.delete(requestKey(INVOCATION, invocationId))
    },
    withdraw(invocationId) {
      const key = requestKey(INVOCATION, invocationId)
      return pendingReliableRequests.get(key)?.wasTransmitted === false && pendingReliableRequests.delete(key)
    },
    bindSession(invocationId, sessionId) {
      const session = sessionId.trim()
      const request = pendingReliableRequests.get(requestKey(INVOCATION, invocationId))
      if (!session || !request?.needsSession) return
      // Put in front of the other fields: reading and writing the text again would take long with files in it.
      request.text = `{"session_id":${JSON.stringify(session)},${request.text.slice(1)}`
      request.needsSession = false
    },
    close() {
      closed = true
      clearTimeout(reconnectTimer)
      socket?.close()
      socket = undefined
      isConnected = false
      sendQueue = []
      const keys = [...pendingReliableRequests.keys()]
      pendingReliableRequests.clear()
      const idsUnder = (prefix: string) =>
        keys.filter((key) => key.startsWith(prefix)).map((key) => key.slice(prefix.length))
      return { invocationIds: idsUnder(INVOCATION), controlIds: idsUnder(CONTROL) }
    },
  }

  void connect()
  return handle
}
