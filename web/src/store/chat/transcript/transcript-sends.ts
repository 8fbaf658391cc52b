import { apiErrorCorrelation, parseTavroError } from '@/lib/api-error'
import { mergeApprovalState } from '../../chat-list.normalize'
import type { FsChangeBeacon } from '../runtime/fs-beacon'
import { nextId } from '../ids'
import { stringRecord, trimmedText } from '@/utils/records'
import { fillTurnErrorDetails, nextAssistantMessageId } from '../runtime/runtime-transcript-merge'
import type { TranscriptEdits } from './transcript-edits'
import { chatTurn, type TurnNormalizer } from './turn-normalize'
import type {
  ChatAssistantTurn,
  ChatUserTurn,
  ErrorDetails,
  OutgoingAttachment,
  ToolCallBlock,
  UIMessage,
} from '../types'

export interface TranscriptSendsDeps
  extends
    Pick<TranscriptEdits, 'removeRuntimeTurn' | 'removeFromView'>,
    Pick<TurnNormalizer, 'normalizeUIMessage'> {
  bumpFsChangedAtIfFsMutation: FsChangeBeacon['bumpFsChangedAtIfFsMutation']
}

/** Creates the turns of a send before the server knows them, and ends its reply. */
export interface TranscriptSends {
  createOptimisticUserTurn: (
    text: string,
    attachments?: readonly OutgoingAttachment[],
    invocationId?: string,
  ) => ChatUserTurn
  createOptimisticAssistantTurn: (invocationId?: string) => ChatAssistantTurn
  upsertAssistantUIMessage: (turn: ChatAssistantTurn, block: UIMessage) => void
  hasVisibleAssistantBlocks: (turn: ChatAssistantTurn) => boolean
  finishAssistantTurn: (turn: ChatAssistantTurn) => void
  /** `keepTurn`: the message is sent, so that its reply stays and shows the error. */
  finalizeStreamFailure: (turn: ChatAssistantTurn, failure: Error, keepTurn?: boolean) => void
}

const hasVisibleAssistantBlocks = ({ messages }: ChatAssistantTurn) =>
  messages.some((block) => {
    if (block.type === 'error') return !!block.code || !!block.content
    return block.type !== 'status'
  })

function optimisticFields(invocationId?: string) {
  const fields = { id: nextId(), timestamp: new Date().toISOString(), __optimistic: true }
  return { ...fields, invocationId: trimmedText(invocationId) || undefined }
}

export function createTranscriptSends(deps: TranscriptSendsDeps): TranscriptSends {
  return {
    createOptimisticUserTurn: (text, attachments = [], invocationId) =>
      chatTurn<ChatUserTurn>({
        ...optimisticFields(invocationId),
        role: 'user',
        text,
        attachments: attachments.map(({ type, base64, name, mime }) => ({
          type,
          base64,
          name: name || '',
          mime: mime || '',
        })),
        streaming: false,
        isSelf: true,
      }),

    createOptimisticAssistantTurn: (invocationId) =>
      chatTurn<ChatAssistantTurn>({
        ...optimisticFields(invocationId),
        role: 'assistant',
        messages: [],
        streaming: true,
      }),

    upsertAssistantUIMessage(turn, block) {
      turn.messages = withBlock(turn.messages, deps.normalizeUIMessage(block))
      deps.bumpFsChangedAtIfFsMutation(block)
    },

    hasVisibleAssistantBlocks,

    finishAssistantTurn(turn) {
      turn.streaming = false
    },

    finalizeStreamFailure(turn, failure, keepTurn = false) {
      const isStop = failure.name === 'AbortError'
      const details = errorDetailsOf(failure)
      if (hasVisibleAssistantBlocks(turn)) {
        if (!isStop && !fillTurnErrorDetails(turn, details)) appendError(turn, details)
      } else if (isStop) {
        // Keep the user's turn: only the history can tell whether the server has it.
        deps.removeFromView(turn)
      } else if (details.code || keepTurn) appendError(turn, details)
      else if (turn.turnId) deps.removeRuntimeTurn(turn.turnId)
      else deps.removeFromView(turn)
    },
  }
}

function errorDetailsOf(failure: Error): ErrorDetails {
  const decoded = parseTavroError(failure)
  const { requestId, traceId } = apiErrorCorrelation(failure)
  return {
    code: decoded?.code,
    content: failure.message.trim(),
    args: stringRecord(decoded?.args),
    request_id: requestId,
    trace_id: traceId,
  }
}

function appendError(turn: ChatAssistantTurn, details: ErrorDetails) {
  if (!details.code && !details.content) return
  turn.messages = [...turn.messages, { ...details, id: nextAssistantMessageId(turn.messages), type: 'error' }]
}

/** Returns the blocks with this one in its place. A tool call is found by its call id, other blocks by their own id. */
function withBlock(blocks: UIMessage[], block: UIMessage): UIMessage[] {
  if (block.type === 'tool' && block.toolCallId) {
    for (const [index, known] of blocks.entries()) {
      if (known.type !== 'tool' || known.toolCallId !== block.toolCallId) continue
      return blocks.with(index, mergeToolCallBlock(known, block))
    }
  }
  const index = blocks.findIndex(({ id }) => id === block.id)
  return index < 0 ? [...blocks, block].sort((a, b) => a.id - b.id) : blocks.with(index, block)
}

const KEPT_WITHOUT_NEWS = [
  'input',
  'result',
  'output',
  'execution_location',
  'elapsed_time_seconds',
  'userInput',
  'user_input',
  'backgroundTask',
  'background_task',
  'progress',
] as const satisfies (keyof ToolCallBlock)[]

/** Merges a later report of a tool call, which may leave out what an earlier one said. */
function mergeToolCallBlock(known: ToolCallBlock, block: ToolCallBlock): ToolCallBlock {
  const kept = KEPT_WITHOUT_NEWS.filter((field) => block[field] === undefined || block[field] === null)
  return {
    ...known,
    ...block,
    ...Object.fromEntries(kept.map((field) => [field, known[field]])),
    id: known.id,
    name: block.name || known.name,
    toolName: block.toolName || known.toolName,
    approval: mergeApprovalState(known.approval, block.approval),
  }
}
