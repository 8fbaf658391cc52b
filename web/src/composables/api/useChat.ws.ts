import { notBuiltYet } from '@/store/chat/not-built-yet'
import type { ChatClientFrame, ChatServerFrame, UnacknowledgedRequests } from '@/store/chat/types'

/** The chat socket of one bot, which keeps requests until the server has answered them. */
export interface ChatSocketHandle {
  readonly connected: boolean
  onOpen?: () => void
  onClose?: () => void
  send: (frame: ChatClientFrame) => void
  abort: (runId: string, sessionId: string, controlId: string) => void
  forget: (invocationId: string) => void
  bindSession: (invocationId: string, sessionId: string) => void
  /** Answers the requests that were never acknowledged, and now never will be. */
  close: () => UnacknowledgedRequests
}

export function connectWebSocket(
  botId: string,
  onStreamEvent: (frame: ChatServerFrame) => void,
): ChatSocketHandle {
  return notBuiltYet('connectWebSocket', botId, onStreamEvent)
}
