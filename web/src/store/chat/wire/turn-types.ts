/** The turns of a transcript and the blocks of a reply, as the server sends them and as the client keeps them. */
import type {
  ChatAttachment,
  HistoryBlock,
  HistoryToolBlock,
  HistoryTurn,
  SkillActivation,
  UserInputState,
} from '@tavro/sdk'

export type {
  ChatAttachment,
  ErrorBlock,
  ErrorDetails,
  ReasoningBlock,
  RequestedSkill,
  SkillActivation,
  StatusBlock,
  TextBlock,
  ToolApprovalOption,
  ToolApprovalState,
  UserInputAnswer,
  UserInputQuestion,
  UserInputState,
} from '@tavro/sdk'

export interface ReplyRef {
  message_id: string
  sender: string
  preview: string
  attachments: ChatAttachment[]
}

export interface ForwardRef {
  message_id: string
  from_user_id: string
  from_conversation_id: string
  sender: string
  date?: number
}

/** A tool call, with what is added when it enters a transcript. */
export interface ToolCallBlock extends HistoryToolBlock {
  toolCallId?: string
  toolName?: string
  result?: unknown
  done?: boolean
  /** The copy of `user_input` that an answer given here changes. */
  userInput?: UserInputState
  backgroundTask?: BackgroundTask
}

export type UIMessage = Exclude<HistoryBlock, HistoryToolBlock> | ToolCallBlock

/** A turn as history pages and runs carry it. */
export interface UITurn extends Omit<HistoryTurn, 'attachments' | 'messages'> {
  attachments?: readonly ChatAttachment[]
  messages?: readonly UIMessage[]
}

interface ChatTurnBase {
  /** The key under which the view shows the turn: once shown, every later copy takes it over. */
  id: string
  /** The server's message id, set once the turn took over another render id. */
  serverId?: string
  /** The id of an exchange: a message, its reply and its events share it. */
  turnId?: string
  turnPosition?: number
  /** This computer's time at first, then what the run reports, and in the end what the history says. */
  timestamp: string
  platform?: string
  /** A reply that still receives output; false on every other turn. */
  streaming: boolean
  /** The turn came from the history pages. */
  settled?: boolean
  /** The turn was made here, and no run has confirmed it yet. */
  __optimistic?: boolean
  invocationId?: string
  runtimeRunId?: string
}

export interface ChatUserTurn extends ChatTurnBase {
  role: 'user'
  text: string
  userMessageKind?: string
  skillActivation?: SkillActivation
  attachments: ChatAttachment[]
  reply?: ReplyRef
  forward?: ForwardRef
  senderDisplayName?: string
  senderAvatarUrl?: string
  senderUserId?: string
  externalMessageId?: string
  isSelf: boolean
  /** Sent as a steer: it joined a running reply instead of starting one. */
  runtimeSteer?: boolean
  runtimeContinuation?: boolean
}

export interface ChatAssistantTurn extends ChatTurnBase {
  role: 'assistant'
  /** In ascending order of their ids. */
  messages: UIMessage[]
  runtimeForkable?: boolean
  externalMessageId?: string
}

export interface ChatSystemTurn extends ChatTurnBase {
  role: 'system'
  kind: 'background_task'
  backgroundTask: BackgroundTask
}

export type ChatMessage = ChatUserTurn | ChatAssistantTurn | ChatSystemTurn

export interface BackgroundTask {
  taskId: string
  /** "running", "queued", "completed", "failed", "stalled", "killed" or "unknown". */
  status: string
  event?: string
  botId?: string
  sessionId?: string
  command?: string
  agentId?: string
  agentSessionId?: string
  outputFile?: string
  outputTail?: string
  stream?: string
  chunk?: string
  exitCode?: number
  duration?: string
  stalled: boolean
  /** When the history reported it, in UTC; a tool call doesn't say. */
  reportedAt?: string
}
