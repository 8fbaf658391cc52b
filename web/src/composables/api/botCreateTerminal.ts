/** The log of a bot's creation. Every change makes a new list, and only the last line can be running. */
import type { BotCreateStreamEvent } from '@tavro/sdk'
import { containerLayerProgressPercent } from './container-stream-events'

export interface BotCreateTerminalLine {
  id: string
  kind:
    | 'command'
    | 'bot-created'
    | 'pulling'
    | 'creating'
    | 'restoring'
    | 'applying-settings'
    | 'installing-agent'
    | 'ready'
    | 'error'
  status: 'running' | 'done' | 'info' | 'error'
  percent?: number
  image?: string
  /** The name of the bot or the agent, or the text of the failure. */
  message?: string
}
type Lines = readonly BotCreateTerminalLine[]

/**
 * Only the last line is looked at, since each push closes the one before it. When nothing runs,
 * the same list comes back, so its identity doesn't change.
 */
export function finalizeBotCreateTerminalLines(
  lines: Lines,
  status: BotCreateTerminalLine['status'] = 'done',
): Lines {
  const last = lines.at(-1)
  return last?.status === 'running' ? lines.with(-1, { ...last, status }) : lines
}

/**
 * The id ends in the length of the old list: a "ready" line pushed after two others becomes
 * "ready-2". Lines are replaced but not removed here, so the ids stay unique.
 */
export const pushBotCreateTerminalLine = (lines: Lines, line: Omit<BotCreateTerminalLine, 'id'>): Lines => [
  ...finalizeBotCreateTerminalLines(lines),
  { ...line, id: `${line.kind}-${lines.length}` },
]

export function appendBotCreateTerminalLine(lines: Lines, event: BotCreateStreamEvent): Lines {
  switch (event.type) {
    case 'bot_created':
      return pushBotCreateTerminalLine(lines, { kind: 'bot-created', status: 'done' })
    case 'pulling':
      return pushBotCreateTerminalLine(lines, { kind: 'pulling', status: 'running', image: event.image })
    case 'pull_progress': {
      const percent = containerLayerProgressPercent(event.layers)
      const last = lines.at(-1)
      // Replacing the line keeps its id and image, so repeated progress moves one line instead of
      // adding more. Without a running pull line, a new one starts with no image.
      if (last?.kind === 'pulling' && last.status === 'running') return lines.with(-1, { ...last, percent })
      return pushBotCreateTerminalLine(lines, { kind: 'pulling', status: 'running', percent })
    }
    case 'creating':
    case 'restoring':
      return pushBotCreateTerminalLine(lines, { kind: event.type, status: 'running' })
    case 'ready':
      return pushBotCreateTerminalLine(lines, { kind: 'ready', status: 'done' })
    case 'error':
      // The running line has to be marked as failed first; the push alone would close it as done.
      return pushBotCreateTerminalLine(finalizeBotCreateTerminalLines(lines, 'error'), {
        kind: 'error',
        status: 'error',
        message: event.message,
      })
    default:
      return finalizeBotCreateTerminalLines(lines)
  }
}
