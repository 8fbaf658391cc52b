import type { ChatAttachment, ToolApprovalOption } from '@/store/chat/types'
import { sha256 } from '../core/codes'
import type { Block, ToolBlock } from '../world/session'
import { seededFile } from './media'

/*
 * Chats and replies are written as text files: a head of `name: value` lines, then sections that open with `=== `.
 *
 * | section                | its text                                                                      |
 * |------------------------|-------------------------------------------------------------------------------|
 * | user                   | what the person wrote                                                         |
 * | assistant              | markdown                                                                      |
 * | reasoning SECONDS      | what the bot thought                                                          |
 * | tool NAME SECONDS      | its input as JSON, a line `---`, its output as JSON or text                   |
 * | diff                   | what the tool before it changed in a file                                     |
 * | approval               | the tool before it asks first; JSON with the options of an external agent     |
 * | attachments, system    | JSON: the files that the bot sends; a background task                         |
 * | notice, status NAME    | a warning; what a running reply is busy with                                  |
 * | error CODE             | the reply failed; JSON with the arguments of its text                         |
 * | with                   | JSON: more fields of the block or turn before it                              |
 *
 * A section that ends with `if WORD` belongs only to a reply in which the person decided so: `approved`, `rejected`,
 * `answered` or `canceled`.
 */

export interface Section {
  kind: string
  /** The tool's name, the error's code ... */
  name: string
  seconds?: number
  onlyIf?: string
  body: string
}

/** The same id at every start, so that addresses, saved tabs and tests stay good. */
export function stableId(text: string) {
  const hex = sha256(text)
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-8${hex.slice(17, 20)}-${hex.slice(20, 32)}`
}

export function parseSections(text: string): { head: Record<string, string>; sections: Section[] } {
  const [opening = '', ...parts] = text.split(/^=== /m)
  const lines = opening.trim().split('\n')
  const head = Object.fromEntries(lines.map((line) => line.split(/: (.*)/).slice(0, 2))) as Record<
    string,
    string
  >
  return { head, sections: parts.map(parseSection) }
}

function parseSection(part: string): Section {
  const [opening = '', ...body] = part.split('\n')
  const [what = '', onlyIf] = opening.trim().split(' if ')
  const [kind = '', ...more] = what.split(' ')
  const seconds = more.find((word) => /^[\d.]+$/.test(word))
  return {
    kind,
    name: more.find((word) => word !== seconds) ?? '',
    seconds: seconds === undefined ? undefined : Number(seconds),
    onlyIf,
    body: body.join('\n').trim(),
  }
}

export const json = (body: string) => JSON.parse(body || '{}') as Record<string, unknown>

/** A block of a reply with everything that belongs to it. */
export interface Step {
  block: Block
  seconds?: number
  onlyIf?: string
  /** Present when the tool needs the user's approval; lists the options, if there are any. */
  approval?: ToolApprovalOption[]
}

/** Joins the sections of one reply into its blocks. */
export function toSteps(sections: readonly Section[]): Step[] {
  const steps: Step[] = []
  for (const section of sections) {
    const last = steps.at(-1)
    if (section.kind === 'diff') Object.assign(last?.block ?? {}, { diff: `${section.body}\n` })
    else if (section.kind === 'with') Object.assign(last?.block ?? {}, json(section.body))
    else if (section.kind === 'approval' && last) last.approval = JSON.parse(section.body || '[]') as never
    else {
      const { seconds, onlyIf } = section
      steps.push({ block: toBlock(section, steps.length), seconds, onlyIf })
    }
  }
  return steps
}

function toBlock({ kind, name, seconds = 0, body }: Section, id: number): Block {
  switch (kind) {
    case 'assistant':
      return { id, type: 'text', content: body }
    case 'reasoning':
      return { id, type: 'reasoning', content: body, reasoning_timing: { duration_ms: seconds * 1000 } }
    case 'notice':
      return { id, type: 'notice', content: body }
    case 'status':
      return { id, type: 'status', name, args: json(body) }
    case 'attachments':
      return { id, type: 'attachments', attachments: (JSON.parse(body) as ChatAttachment[]).map(seededFile) }
    case 'error':
      return { id, type: 'error', code: name, args: json(body), request_id: stableId(`${name} ${body}`) }
    case 'tool':
      return toolBlock(name, body, id)
    default:
      throw new Error(`nobody knows what a section "${kind}" is`)
  }
}

const IN_WORKSPACE = new Set(['read', 'list', 'write', 'edit', 'apply_patch', 'exec'])

function toolBlock(name: string, body: string, id: number): ToolBlock {
  const [input = '', output = ''] = body.split(/^---$/m)
  const result = output.trim()
  return {
    id,
    type: 'tool',
    name,
    tool_call_id: `call_${stableId(body).slice(0, 8)}_${id}`,
    input: json(input),
    output: /^[{[]/.test(result) ? (JSON.parse(result) as unknown) : result,
    running: false,
    ...(IN_WORKSPACE.has(name) && { execution_location: { kind: 'native', name: '' } }),
  }
}
