import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { people } from '../world/accounts'
import { botIds } from '../world/bots'
import type { AttentionKind, Chat } from '../world/chats'
import { type Block, newSession, type Turn } from '../world/session'
import { longChat } from './long'

/*
 * A seeded chat is a text file: a head of `name: value` lines, then sections that open with `=== KIND`:
 * `user`, `assistant`, `reasoning MILLISECONDS`, `error CODE`, `tool NAME` (its input as JSON, a line `---`, its
 * output as JSON or text) and `diff` (of the tool before it).
 */

export interface Section {
  kind: string
  argument: string
  body: string
}

export interface ChatHead {
  title: string
  bot: keyof typeof botIds
  by: keyof typeof people
  /** How long ago the chat ended. */
  days: number
  unread?: AttentionKind
}

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** The same id at every start, so that addresses, saved tabs and tests stay good. */
export function stableId(text: string) {
  const hex = createHash('sha256').update(text).digest('hex')
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-8${hex.slice(17, 20)}-${hex.slice(20, 32)}`
}

export function readSeededChats(): Chat[] {
  const files = readdirSync(import.meta.dirname).filter((name) => name.endsWith('.txt'))
  const texts = files.map((name) => readFileSync(join(import.meta.dirname, name), 'utf8'))
  return [...texts.map(parseChat), buildChat(longChat.head, longChat.sections)]
}

function parseChat(text: string): Chat {
  const [head = '', ...parts] = text.split(/^=== /m)
  const lines = head.trim().split('\n')
  const fields = Object.fromEntries(lines.map((line) => line.split(/: (.*)/).slice(0, 2))) as Record<
    string,
    string
  >
  const sections = parts.map((part) => {
    const [opening = '', ...body] = part.split('\n')
    const [kind = '', argument = ''] = opening.split(' ')
    return { kind, argument, body: body.join('\n').trim() }
  })
  return buildChat({ ...fields, days: Number(fields.days) } as unknown as ChatHead, sections)
}

function buildChat({ title, bot, by, days, unread }: ChatHead, sections: Section[]): Chat {
  const id = stableId(title)
  const turns: Turn[] = []
  for (const { kind, argument, body } of sections) {
    if (kind === 'user') {
      const position = turns.filter(({ role }) => role === 'user').length + 1
      turns.push({ ...turnOf(id, position, 'user'), text: body })
      continue
    }
    let reply = turns.at(-1)
    if (reply?.role !== 'assistant') {
      reply = { ...turnOf(id, reply?.turn_position ?? 1, 'assistant'), messages: [] }
      turns.push(reply)
    }
    addBlock(reply.messages ?? [], { kind, argument, body })
  }
  setTimes(turns, Date.now() - days * DAY)

  const [first, last] = [turns[0]?.timestamp ?? '', turns.at(-1)?.timestamp ?? '']
  return {
    record: newSession(botIds[bot], people[by], { id, title, created_at: first, updated_at: last }),
    turns,
    attention: { kind: unread ?? 'reply', at: last },
    readAt: unread ? undefined : last,
  }
}

const turnOf = (chatId: string, position: number, role: 'user' | 'assistant') => ({
  id: stableId(`${chatId} ${position} ${role}`),
  turn_id: stableId(`${chatId} ${position}`),
  turn_position: position,
  role,
  timestamp: '',
})

function addBlock(blocks: Block[], { kind, argument, body }: Section) {
  const id = blocks.length
  if (kind === 'assistant') blocks.push({ id, type: 'text', content: body })
  else if (kind === 'reasoning') {
    blocks.push({ id, type: 'reasoning', content: body, reasoning_timing: { duration_ms: Number(argument) } })
  } else if (kind === 'error')
    blocks.push({ id, type: 'error', code: argument, request_id: stableId(body + id) })
  else if (kind === 'diff') Object.assign(blocks.at(-1) ?? {}, { diff: `${body}\n` })
  else if (kind === 'tool') {
    const [input = '{}', output = ''] = body.split(/^---$/m)
    const result = output.trim()
    blocks.push({
      id,
      type: 'tool',
      name: argument,
      tool_call_id: `call_${stableId(body).slice(0, 8)}_${id}`,
      input: JSON.parse(input) as unknown,
      output: result.startsWith('{') ? (JSON.parse(result) as unknown) : result,
      running: false,
    })
  } else throw new Error(`a seeded chat has a section "${kind}"`)
}

/** A reply takes a minute, the next question comes a few minutes after it. */
function setTimes(turns: Turn[], end: number) {
  let time = end
  for (const turn of turns.toReversed()) {
    turn.timestamp = new Date(time).toISOString()
    time -= turn.role === 'assistant' ? MINUTE : (2 + (turn.turn_position % 5)) * MINUTE
  }
}
