import type { ChatMessage, UIMessage } from '@/store/chat/types'

const LINE_PX = 25
const ROW_PX = 34
const ACTIONS_PX = 38
const LINE_CHARACTERS = 75

const textHeight = (text = '') => Math.ceil(text.length / LINE_CHARACTERS) * LINE_PX

/** About how high a turn will be: the scroll bar of a long transcript is right before all of it was drawn. */
export function estimatedTurnHeight(turn: ChatMessage): number {
  if (turn.role === 'system') return 60
  if (turn.role === 'user') return Math.min(textHeight(turn.text), 11 * LINE_PX) + 16 + ACTIONS_PX
  return turn.messages.reduce((height, block) => height + blockHeight(block), ACTIONS_PX)
}

function blockHeight(block: UIMessage): number {
  if (block.type === 'status') return 0
  // Paragraphs, lists and tables take about half as much again as the bare lines.
  return block.type === 'text' ? textHeight(block.content) * 1.5 : ROW_PX
}
