/** Reads a session's history. Every turn carries its time as text of one form, so that times compare as text. */
import { getBotsByBotIdMessages, getBotsByBotIdMessagesLocate } from '@tavro/sdk'
import { isRecord } from '@/utils/records'
import type { FetchMessages, LocateMessage } from '@/store/chat/transcript/transcript'
import type { UITurn } from '@/store/chat/types'

const PAGE_SIZE = 30
const LOCATED_TURNS_PER_SIDE = 30

export const fetchMessagesUI: FetchMessages = async (
  botId,
  sessionId,
  { limit = PAGE_SIZE, beforeMessageId, signal } = {},
) => {
  const session_id = sessionId.trim()
  if (!session_id) throw new Error('session id is required')
  const { data } = await getBotsByBotIdMessages({
    path: { bot_id: botId.trim() },
    query: { session_id, limit, before_message_id: beforeMessageId?.trim() || undefined },
    signal,
    throwOnError: true,
  })
  if (!hasTurns(data)) throw new Error('messages response body is required')
  return turnsOf(data)
}

export const locateMessageUI: LocateMessage = async (
  botId,
  sessionId,
  externalMessageId,
  before = LOCATED_TURNS_PER_SIDE,
  after = LOCATED_TURNS_PER_SIDE,
) => {
  const { data } = await getBotsByBotIdMessagesLocate({
    path: { bot_id: botId.trim() },
    query: {
      session_id: sessionId.trim(),
      external_message_id: externalMessageId.trim(),
      before,
      after,
    },
    throwOnError: true,
  })
  if (!hasTurns(data)) throw new Error('located message response body is required')
  return { ...data, items: turnsOf(data) }
}

/** Whether the answer holds turns. One without a body, taken for an empty history, would clear the chat. */
const hasTurns = (data: unknown) => isRecord(data) && 'items' in data

const turnsOf = ({ items }: { items: UITurn[] | null }): UITurn[] =>
  (items ?? []).map((turn) => ({ ...turn, timestamp: utcText(turn.timestamp) }))

function utcText(timestamp: string | undefined): string | undefined {
  const time = new Date(timestamp ?? '')
  return Number.isNaN(time.getTime()) ? timestamp : time.toISOString()
}
