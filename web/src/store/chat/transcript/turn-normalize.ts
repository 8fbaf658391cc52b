/** Converts the server's records into the turns and blocks of a transcript. */
import { shallowReactive } from 'vue'
import {
  normalizeAttachment,
  normalizeForwardRef,
  normalizeReplyRef,
  normalizeTimestamp,
  resolveIsSelf,
  skillActivationTextFromRaw,
} from '../../chat-list.normalize'
import {
  type BackgroundTaskTracker,
  isBackgroundTaskActive,
  normalizeBackgroundTask,
  reconcileBackgroundTasksInMessages,
} from '../runtime/background-tasks'
import { nextId } from '../ids'
import { trimmedText } from '@/utils/records'
import type {
  ChatAssistantTurn,
  ChatMessage,
  ChatSystemTurn,
  ChatUserTurn,
  ToolCallBlock,
  UIMessage,
  UITurn,
} from '../types'

/**
 * The converter needs just these two from the tracker: one takes in the task of a system turn, the
 * other brings a new tool block up to date.
 */
export type TurnNormalizerDeps = Pick<
  BackgroundTaskTracker,
  'rememberBackgroundTask' | 'applyPendingBackgroundEventsToTool'
>

export interface TurnNormalizer {
  normalizeUIMessage: (block: UIMessage) => UIMessage
  normalizeTurn: (turn: UITurn) => ChatMessage
  /** The settled turns of a history page. */
  normalizeTurns: (turns: readonly UITurn[]) => ChatMessage[]
}

/**
 * Makes a turn whose fields are reactive one by one, so that a growing reply draws nothing but itself. Fields without a
 * value are left out, so that they never hide what another copy of the turn knows.
 */
export function chatTurn<Turn extends ChatMessage>(fields: Turn): Turn {
  // Only undefined is dropped: null, false, 0 and an empty text are values and stay.
  const known = Object.entries(fields).filter(([, value]) => value !== undefined)
  // Reactivity ends at the turn's own fields. A change inside `messages` goes unnoticed until a
  // new array is assigned.
  return shallowReactive(Object.fromEntries(known)) as Turn
}

export function createTurnNormalizer(tasks: TurnNormalizerDeps): TurnNormalizer {
  function toolBlock(block: ToolCallBlock): ToolCallBlock {
    const backgroundTask = normalizeBackgroundTask(block.background_task)
    // A background task outranks the block's own flag: with `running: false` and a task that is
    // still active, the tool is running and not done. Without a task, a missing flag counts as
    // done.
    const running = backgroundTask ? isBackgroundTaskActive(backgroundTask) : block.running === true
    // The server's fields are spread first, so that the derived `running` replaces the one that
    // came with the block.
    const tool: ToolCallBlock = {
      ...block,
      toolCallId: block.tool_call_id,
      toolName: block.name,
      result: block.output ?? null,
      userInput: block.user_input,
      running,
      done: !running,
      ...(backgroundTask && { backgroundTask }),
    }
    // Comes after the tool is complete, as it is given the finished block. Its result isn't used,
    // so whatever it updates has to be changed on `tool` itself.
    tasks.applyPendingBackgroundEventsToTool(tool)
    return tool
  }

  // Blocks are never changed in place, so the others can be shown as they came.
  const normalizeUIMessage = (block: UIMessage) => (block.type === 'tool' ? toolBlock(block) : block)

  function normalizeTurn(turn: UITurn): ChatMessage {
    // A blank id gets a local one, and blank texts become undefined, which `chatTurn` drops. A
    // position of 0 is kept, since `??` replaces null and undefined alone.
    const shared = {
      id: wireId(turn) || nextId(),
      turnId: trimmedText(turn.turn_id) || undefined,
      turnPosition: turn.turn_position ?? undefined,
      timestamp: normalizeTimestamp(turn.timestamp),
      platform: trimmedText(turn.platform) || undefined,
      streaming: false,
    }
    if (turn.role === 'user') return chatTurn<ChatUserTurn>({ ...shared, role: 'user', ...userFields(turn) })
    if (turn.role === 'system') return systemTurn(turn, shared)
    // Any role other than user and system ends up here. A reply without `messages` gets an empty
    // array, so that readers can loop over it unchecked.
    return chatTurn<ChatAssistantTurn>({
      ...shared,
      role: 'assistant',
      messages: (turn.messages ?? []).map(normalizeUIMessage),
      runtimeForkable: turn.runtime_forkable,
      externalMessageId: trimmedText(turn.external_message_id) || undefined,
    })
  }

  function systemTurn(turn: UITurn, shared: Omit<ChatSystemTurn, 'role' | 'kind' | 'backgroundTask'>) {
    const reported = normalizeBackgroundTask(turn.background_task)
    // A record without a usable task still gives one: completed, under the turn's own id.
    // `reportedAt` is spread last, so it replaces a reported value, but just when the record has a
    // timestamp of its own.
    const task = tasks.rememberBackgroundTask({
      ...(reported ?? { taskId: shared.id, status: 'completed', stalled: false }),
      ...(trimmedText(turn.timestamp) && { reportedAt: shared.timestamp }),
    })
    // Without a server id, the turn is named after its task: `t1` gives `system-t1`. That stays
    // the same at each load, while the local id in `shared` would be new every time.
    return chatTurn<ChatSystemTurn>({
      ...shared,
      id: wireId(turn) || `system-${task.taskId}`,
      role: 'system',
      kind: 'background_task',
      backgroundTask: task,
    })
  }

  // Converts the whole page before reconciling, because a task and the tool that it belongs to can
  // sit in different turns. `settled` is set here and not in `normalizeTurn`, so a turn converted
  // singly doesn't carry the mark.
  function normalizeTurns(turns: readonly UITurn[]) {
    const page = turns.map(normalizeTurn)
    for (const turn of page) turn.settled = true
    reconcileBackgroundTasksInMessages(page)
    return page
  }

  return { normalizeUIMessage, normalizeTurn, normalizeTurns }
}

/**
 * A numeric id such as 7 becomes "7". A missing or blank one becomes an empty text, for which the
 * callers choose a substitute.
 */
const wireId = ({ id }: UITurn) => String(id ?? '').trim()

function userFields(turn: UITurn) {
  const activation = turn.skill_activation ?? undefined
  // The server's own kind comes first. Without one, an activation makes it `skill_activation`;
  // with neither it is undefined and is left out of the turn.
  return {
    text: activation ? skillActivationTextFromRaw(turn.text, activation) : (turn.text ?? ''),
    userMessageKind: trimmedText(turn.user_message_kind) || (activation && 'skill_activation'),
    skillActivation: activation,
    attachments: (turn.attachments ?? []).map(normalizeAttachment),
    reply: normalizeReplyRef(turn.reply),
    forward: normalizeForwardRef(turn.forward),
    senderDisplayName: trimmedText(turn.sender_display_name) || undefined,
    senderAvatarUrl: trimmedText(turn.sender_avatar_url) || undefined,
    senderUserId: trimmedText(turn.sender_user_id) || undefined,
    externalMessageId: trimmedText(turn.external_message_id) || undefined,
    isSelf: resolveIsSelf(turn),
  }
}
