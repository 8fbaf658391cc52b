/** The turns of a transcript and the blocks of a reply, as the server sends them and as the client keeps them. */
import type { BackgroundTask } from '../types'

export interface ChatAttachment {
  /** "image", "gif", "video", "audio", "voice" or a file type. */
  type?: string
  mime?: string
  name?: string
  /** The content, or a data URL, of a file that the person attached. */
  base64?: string
  url?: string
  content_hash?: string
  bot_id?: string
  path?: string
  storage_key?: string
  metadata?: Record<string, unknown>
  [field: string]: unknown
}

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

export interface SkillActivation {
  skills?: { name?: string; display_name?: string }[]
  prompt?: string
}

export interface RequestedSkill {
  name: string
  display_name?: string
  description?: string
  source_kind?: string
  state?: string
}

export interface ToolApprovalOption {
  id: string
  kind: 'allow_once' | 'allow_always' | 'reject_once' | 'reject_always'
  name: string
}

export interface ToolApprovalState {
  approval_id: string
  short_id?: string | number
  /** "pending", "approved", "rejected" or "expired". */
  status: string
  /** False: this person may not decide. */
  can_approve?: boolean
  options?: ToolApprovalOption[]
}

export interface UserInputOption {
  id: string
  label?: string
  /** A catalog key whose text stands in place of the label. */
  label_key?: string
  description?: string
}

export interface UserInputQuestion {
  id: string
  text: string
  kind: 'text' | 'single_select' | 'multi_select'
  options?: UserInputOption[]
  placeholder?: string
  /** Absent counts as true. */
  required?: boolean
  allow_custom?: boolean
  custom_exclusive?: boolean
}

/** An answer in the form that is shown. */
export interface UserInputAnswer {
  question_id: string
  question: string
  selected?: { id: string; label: string; label_key?: string }[]
  custom_text?: string
  text?: string
  /** An optional question that was left open. */
  skipped?: boolean
}

export interface UserInputState {
  user_input_id: string
  /** "pending", "submitted", "canceled" or "expired". */
  status: string
  can_respond?: boolean
  questions?: UserInputQuestion[]
  answers?: UserInputAnswer[]
}

export interface TextBlock {
  id: number
  type: 'text'
  content: string
}

export interface ReasoningBlock {
  id: number
  type: 'reasoning'
  content: string
  reasoning_timing?: { duration_ms?: number }
}

export interface CommandBlock {
  id: number
  type: 'command'
  name?: string
  content: string
}

export interface NoticeBlock {
  id: number
  type: 'notice'
  /** An error code, whose catalog text stands in place of the content. */
  name?: string
  args?: Record<string, unknown>
  content: string
}

export interface AttachmentsBlock {
  id: number
  type: 'attachments'
  attachments: ChatAttachment[]
}

/** What a live run is doing right now; never counts as output. */
export interface StatusBlock {
  id: number
  type: 'status'
  name?: string
  args?: Record<string, unknown>
}

export interface ErrorDetails {
  code?: string
  content?: string
  args?: Record<string, unknown>
  request_id?: string
  trace_id?: string
}

export interface ErrorBlock extends ErrorDetails {
  id: number
  type: 'error'
}

export interface ToolCallBlock {
  id: number
  type: 'tool'
  name: string
  /** Blocks of one call are matched by it. */
  tool_call_id?: string
  input?: Record<string, unknown>
  output?: unknown
  running?: boolean
  progress?: unknown[]
  /** What the call changed in files, as a unified diff. */
  diff?: string
  approval?: ToolApprovalState
  user_input?: UserInputState
  execution_location?: { kind?: string; name?: string }
  elapsed_time_seconds?: number
  background_task?: Record<string, unknown>

  // Added when a block enters a transcript.
  toolCallId?: string
  toolName?: string
  result?: unknown
  done?: boolean
  /** The copy of `user_input` that an answer given here changes. */
  userInput?: UserInputState
  backgroundTask?: BackgroundTask
}

export type UIMessage =
  | TextBlock
  | ReasoningBlock
  | CommandBlock
  | NoticeBlock
  | AttachmentsBlock
  | StatusBlock
  | ErrorBlock
  | ToolCallBlock

/** A turn as history pages and runs carry it. */
export interface UITurn {
  id?: string | number
  turn_id?: string
  turn_position?: number
  role: 'user' | 'assistant' | 'system'
  timestamp?: string
  platform?: string
  external_message_id?: string

  text?: string
  user_message_kind?: string
  skill_activation?: SkillActivation
  attachments?: readonly ChatAttachment[]
  reply?: Partial<ReplyRef>
  forward?: Partial<ForwardRef>
  sender_display_name?: string
  sender_avatar_url?: string
  sender_user_id?: string

  messages?: readonly UIMessage[]
  runtime_forkable?: boolean

  background_task?: Record<string, unknown>
}

interface ChatTurnBase {
  /** The key under which the view shows the turn: once shown, every later copy takes it over. */
  id: string
  /** The server's message id, set once the turn took over another render id. */
  serverId?: string
  /** One exchange: an input, its reply and its events share it. */
  turnId?: string
  turnPosition?: number
  timestamp: string
  platform?: string
  /** A reply that still receives output; false on every other turn. */
  streaming: boolean
  /** It came from the history pages. */
  settled?: boolean
  /** Made here, and not yet confirmed by a run. */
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
  /** The steer queue put this input into a run that was already going. */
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
