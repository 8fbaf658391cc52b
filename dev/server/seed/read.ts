/*
 * Builds chat records from the text files in its own folder and from the generated long chat. Both
 * meet in buildChat, where sections become turns without a time, and setTimes then dates them
 * backwards from the end of the chat. Ids come from the title and the place in the chat, so they
 * stay the same between starts, while the dates move with the clock.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { people } from '../world/accounts'
import { botIds } from '../world/bots'
import type { AttentionKind, Chat } from '../world/chats'
import { newSession, type SessionRecord, type Turn } from '../world/session'
import { longChat } from './long'
import { seededFile } from './media'
import { json, parseSections, type Section, stableId, toSteps } from './sections'

export interface ChatHead {
  title: string
  bot: keyof typeof botIds
  by: keyof typeof people
  /** How long ago the chat ended. */
  days: number
  unread?: AttentionKind
  /** More fields of its record. */
  record?: Partial<SessionRecord>
}

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

export function readSeededChats(): Chat[] {
  const files = readdirSync(import.meta.dirname).filter((name) => name.endsWith('.txt'))
  const texts = files.map((name) => readFileSync(join(import.meta.dirname, name), 'utf8'))
  return [...texts.map(parseChat), buildChat(longChat.head, longChat.sections)]
}

function parseChat(text: string): Chat {
  const { head, sections } = parseSections(text)
  // Head values arrive as text, so days and record are converted here and the rest passes
  // unchecked under the cast. If days is no number, toISOString throws in setTimes.
  const { days, record, ...words } = head
  return buildChat({ ...words, days: Number(days), record: json(record ?? '') } as ChatHead, sections)
}

function buildChat({ title, bot, by, days, unread, record }: ChatHead, sections: Section[]): Chat {
  // Two chats with the same title would share this id, and their turns would share theirs.
  const id = stableId(title)
  const turns = buildTurns(id, sections)
  // Has to run before the first and last timestamps are read, since buildTurns leaves them blank.
  setTimes(turns, Date.now() - days * DAY)

  const [first, last] = [turns[0]?.timestamp ?? '', turns.at(-1)?.timestamp ?? '']
  return {
    record: newSession(botIds[bot], people[by], {
      id,
      title,
      created_at: first,
      updated_at: last,
      ...record,
    }),
    turns,
    attention: { kind: unread ?? 'reply', at: last },
    readAt: unread ? undefined : last,
  }
}

function buildTurns(chatId: string, sections: Section[]): Turn[] {
  const turns: Turn[] = []
  // Goes up with each question. The reply keeps the number of its question and so gets the same
  // turn_id; what comes before the first question has position 0.
  let position = 0
  let reply: Section[] = []
  const add = (role: Turn['role'], fields: Partial<Turn>) => {
    const id = stableId(`${chatId} ${turns.length}`)
    const turn_id = stableId(`${chatId} position ${position}`)
    turns.push({ id, turn_id, turn_position: position, role, timestamp: '', ...fields })
  }
  const closeReply = () => {
    if (reply.length > 0) add('assistant', { messages: toSteps(reply).map(({ block }) => block) })
    reply = []
  }
  for (const section of sections) {
    // A 'with' section adds to the turn before it only while no reply is open. Otherwise it joins
    // the reply, and toSteps adds its fields to the block before it.
    const { kind, body } = section
    if (kind === 'user') {
      closeReply()
      position++
      add('user', { text: body })
    } else if (kind === 'system') {
      closeReply()
      add('system', { background_task: json(body) })
    } else if (kind === 'with' && reply.length === 0) Object.assign(turns.at(-1) ?? {}, inputFields(body))
    else reply.push(section)
  }
  // No section follows the last reply to close it, so it would be lost without this call.
  closeReply()
  return turns
}

function inputFields(body: string): Partial<Turn> {
  const fields = json(body) as Partial<Turn>
  return fields.attachments ? { ...fields, attachments: fields.attachments.map(seededFile) } : fields
}

/** A reply takes a minute, the next question comes a few minutes after it. */
function setTimes(turns: Turn[], end: number) {
  // With the last reply at 12:00 and its question at position 3, the question gets 11:59 and the
  // turn before it 11:54.
  let time = end
  for (const turn of turns.toReversed()) {
    turn.timestamp = new Date(time).toISOString()
    time -= turn.role === 'user' ? (2 + (turn.turn_position % 5)) * MINUTE : MINUTE
  }
}
