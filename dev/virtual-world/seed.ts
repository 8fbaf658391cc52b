/*
 * Builds the chats that the virtual world starts with: numbered question and answer pairs under
 * one fixed time, each list wrapped in a session record that belongs to the same person.
 */
import { people } from '../server/world/accounts'
import { botIds } from '../server/world/bots'
import type { Chat } from '../server/world/chats'
import { newSession, type Turn } from '../server/world/session'

const LONG_AGO = '2024-05-01T08:00:00.000Z'

function exchange(chatId: string, turn_position: number): Turn[] {
  // The chat's id leads, so ids differ between chats: position 2 of mira-short gives mira-short-2,
  // with mira-short-2-question and mira-short-2-answer under it.
  const turn_id = `${chatId}-${turn_position}`
  const shared = { turn_id, turn_position, timestamp: LONG_AGO }
  const content = `answer ${turn_position}`
  return [
    {
      ...shared,
      id: `${turn_id}-question`,
      role: 'user',
      text: `question ${turn_position}`,
      attachments: [],
    },
    { ...shared, id: `${turn_id}-answer`, role: 'assistant', messages: [{ id: 0, type: 'text', content }] },
  ]
}

function chatOf(botId: string, id: string, exchanges: number): Chat {
  const times = { created_at: LONG_AGO, updated_at: LONG_AGO }
  const turns = Array.from({ length: exchanges }, (_, index) => exchange(id, index + 1)).flat()
  // The read time equals updated_at, so no seeded chat has changed since it was read.
  return { record: newSession(botId, people.elena, { id, title: id, ...times }), turns, readAt: LONG_AGO }
}

/** Few chats, so that people meet in them; one is longer than a page of history. */
export const readSeededChats = (): Chat[] => [
  chatOf(botIds.atlas, 'atlas-short', 1),
  chatOf(botIds.atlas, 'atlas-long', 40),
  chatOf(botIds.mira, 'mira-short', 2),
]
