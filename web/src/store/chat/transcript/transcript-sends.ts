/*
 * Builds the two turns that a send shows at once and settles what becomes of the reply when its
 * stream breaks off. Both turns start with a local id and the `__optimistic` mark, by which the
 * transcript queries tell them from confirmed ones. A failure is first turned into error details;
 * then what the reply already shows decides whether it gets an error block, goes alone or takes
 * its whole turn with it. Removals go through the two edit functions passed in, as no list is held
 * here. The `streaming` flag is lowered by `finishAssistantTurn` alone, not by the failure path.
 */
import { apiErrorCorrelation, parseTavroError } from '@/lib/api-error'
import { nextId } from '../ids'
import { stringRecord } from '@/utils/records'
import { fillTurnErrorDetails, nextAssistantMessageId } from '../runtime/runtime-transcript-merge'
import type { TranscriptEdits } from './transcript-edits'
import { chatTurn } from './turn-normalize'
import type { ChatAssistantTurn, ChatUserTurn, ErrorDetails, OutgoingAttachment } from '../types'

/** Creates the turns of a send before the server knows them, and ends its reply. */
export interface TranscriptSends {
  createOptimisticUserTurn: (
    text: string,
    attachments?: readonly OutgoingAttachment[],
    invocationId?: string,
  ) => ChatUserTurn
  createOptimisticAssistantTurn: (invocationId?: string) => ChatAssistantTurn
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

/**
 * Without an `invocationId` the field is undefined here, and `chatTurn` then leaves it out of the
 * turn.
 */
function optimisticFields(invocationId?: string) {
  return { id: nextId(), timestamp: new Date().toISOString(), __optimistic: true, invocationId }
}

export function createTranscriptSends(
  edits: Pick<TranscriptEdits, 'removeRuntimeTurn' | 'removeFromView'>,
): TranscriptSends {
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

    hasVisibleAssistantBlocks,

    finishAssistantTurn(turn) {
      turn.streaming = false
    },

    finalizeStreamFailure(turn, failure, keepTurn = false) {
      const isStop = failure.name === 'AbortError'
      const details = errorDetailsOf(failure)
      if (hasVisibleAssistantBlocks(turn)) {
        // A stop adds nothing to a reply that has visible blocks. For another failure, an error
        // block that is already there is completed first, and a new one is added just when
        // `fillTurnErrorDetails` reports that it filled none, so that one failure isn't told
        // twice.
        if (!isStop && !fillTurnErrorDetails(turn, details)) appendError(turn, details)
      } else if (isStop) {
        // Keep the user's turn: only the history can tell whether the server has it.
        edits.removeFromView(turn)
      } else if (details.code || keepTurn) appendError(turn, details)
      else if (turn.turnId) edits.removeRuntimeTurn(turn.turnId)
      else edits.removeFromView(turn)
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
  // A block with neither code nor content would not count as visible, so none is added.
  if (!details.code && !details.content) return
  // Assigns a new array instead of pushing: the turn is shallowly reactive, so a push into
  // `messages` would redraw nothing.
  turn.messages = [...turn.messages, { ...details, id: nextAssistantMessageId(turn.messages), type: 'error' }]
}
