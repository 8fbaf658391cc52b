/** Lays the blocks of a reply out as what is drawn: runs of work, answered questions, notices and single blocks. */
import { structuredToolResult } from '@/store/chat/tool-results'
import type { ReasoningBlock, StatusBlock, ToolCallBlock, UIMessage } from '@/store/chat/types'
import { oneOf } from '@/utils/one-of'

type VisibleBlock = Exclude<UIMessage, StatusBlock>
export type ProcessBlock = ToolCallBlock | ReasoningBlock
/** What `message-block.vue` draws. */
export type ContentBlock = Exclude<VisibleBlock, ProcessBlock>

/** `index` and `lastIndex` are positions in the blocks of the turn. */
export type MessageRenderNode =
  /** Tool calls and thoughts without a text in between. */
  | { kind: 'process'; key: string; items: readonly ProcessBlock[]; lastIndex: number }
  | { kind: 'answers'; key: string; block: ToolCallBlock; index: number }
  /** The bot has notified the user. */
  | { kind: 'notice'; key: string; index: number }
  | { kind: 'block'; key: string; block: ContentBlock; index: number }

export function isVisibleAssistantBlock(block: UIMessage): block is VisibleBlock {
  switch (block.type) {
    case 'status':
      return false
    case 'text':
    case 'command':
    case 'notice':
      return !!block.content
    case 'error':
      return !!block.code || !!block.content
    case 'attachments':
      return block.attachments?.length > 0
    default:
      return true
  }
}

const ASK_USER_TERMINAL_STATUSES = ['submitted', 'canceled', 'expired', 'failed'] as const
const isTerminal = oneOf(ASK_USER_TERMINAL_STATUSES)

function isCompletedAskUser({ toolName, result, userInput }: ToolCallBlock): boolean {
  if (toolName !== 'ask_user') return false
  const { answers, status } = structuredToolResult(result)
  return Array.isArray(answers) || isTerminal(status) || isTerminal(userInput?.status)
}

const hasNotified = oneOf(['notified', 'already_notified'])

/** Whether a notification has reached the user. It then belongs to the conversation, not to the work. */
export const isNotifyNotice = (block: UIMessage) =>
  block.type === 'tool' &&
  block.toolName === 'notify_user' &&
  hasNotified(structuredToolResult(block.result).status)

/** Position of the last block that is more than a status; -1 when there is none. */
export const lastOutputIndex = (blocks: readonly UIMessage[]) =>
  blocks.findLastIndex(({ type }) => type !== 'status')

/**
 * What stayed the same since `previous` is the same object again, so that a reply that grows draws nothing but what
 * is new in it.
 */
export function messageRenderNodes(
  blocks: readonly UIMessage[],
  previous: readonly MessageRenderNode[] = [],
): readonly MessageRenderNode[] {
  const nodes: MessageRenderNode[] = []
  let run: { items: ProcessBlock[]; lastIndex: number } | undefined
  blocks.forEach((block, index) => {
    if (!isVisibleAssistantBlock(block)) return
    if (block.type === 'tool' && isCompletedAskUser(block)) {
      run = undefined
      nodes.push({ kind: 'answers', key: `a${block.id}`, block, index })
    } else if (isNotifyNotice(block)) {
      run = undefined
      nodes.push({ kind: 'notice', key: `n${block.id}`, index })
    } else if (block.type === 'tool' || block.type === 'reasoning') {
      if (run) {
        run.items.push(block)
        run.lastIndex = index
      } else {
        const node = { kind: 'process' as const, key: `p${block.id}`, items: [block], lastIndex: index }
        run = node
        nodes.push(node)
      }
    } else {
      run = undefined
      nodes.push({ kind: 'block', key: `b${block.type}-${block.id}`, block, index })
    }
  })
  return nodes.map((node, index) => {
    const known = previous[index]
    return known && isSameNode(known, node) ? known : node
  })
}

function isSameNode(a: MessageRenderNode, b: MessageRenderNode): boolean {
  if (a.key !== b.key) return false
  if (a.kind === 'process') {
    return (
      b.kind === 'process' &&
      a.lastIndex === b.lastIndex &&
      a.items.length === b.items.length &&
      a.items.every((item, index) => item === b.items[index])
    )
  }
  if (b.kind === 'process' || a.index !== b.index) return false
  return a.kind === 'notice' || b.kind === 'notice' || a.block === b.block
}
