/** The rules that every transcript shares: its order, the identity of turns, and the plain form of their parts. */
import { trimmedText } from '@/utils/records'
import { RUNTIME_STEER_TURN_PREFIX } from './chat/runtime/run-transcript'
import type {
  BotRecord,
  ChatAttachment,
  ChatMessage,
  ChatUserTurn,
  ForwardRef,
  ReplyRef,
  RequestedSkill,
  SkillActivation,
  ToolApprovalState,
  UITurn,
  UserInputState,
} from './chat/types'
import { useUserStore } from './user'

export { RUNTIME_STEER_TURN_PREFIX }

const turnRoleRank = { user: 0, assistant: 1, system: 2 } as const

/**
 * Compares by position, then by role within one turn, then by time, then by id. Each step decides
 * only where the ones before it leave a tie.
 */
function compareTurns(a: ChatMessage, b: ChatMessage): number {
  if (a.turnPosition !== b.turnPosition) {
    // A missing position counts as infinite: 2 against none gives -Infinity, so the placed turn
    // comes first. The check above keeps two undefined positions away from Infinity - Infinity,
    // which is NaN.
    return (a.turnPosition ?? Infinity) - (b.turnPosition ?? Infinity)
  }
  const turnId = a.turnId?.trim()
  // Roles are compared only when both turns carry the same turn id that isn't blank. Other turns
  // at an equal position go on to the time.
  if (turnId && turnId === b.turnId?.trim() && a.role !== b.role) {
    return turnRoleRank[a.role] - turnRoleRank[b.role]
  }
  // `Date.parse` gives NaN for an unreadable time; the ids decide then.
  return Date.parse(a.timestamp) - Date.parse(b.timestamp) || a.id.localeCompare(b.id)
}

/**
 * Sorts a copy, so the caller's array keeps its order.
 */
export const sortChatMessages = <Turn extends ChatMessage>(turns: readonly Turn[]): Turn[] =>
  [...turns].sort(compareTurns)

/** The time in ISO form, in UTC. An unreadable text counts as now. */
export function normalizeTimestamp(text?: string): string {
  const time = new Date(trimmedText(text))
  // `toISOString` throws on an invalid date, so the check has to come first.
  return (Number.isNaN(time.getTime()) ? new Date() : time).toISOString()
}

/**
 * Whether the signed-in user wrote the turn, here or through a channel. A turn that was written here and names no author
 * counts as theirs.
 */
export function resolveIsSelf(
  { platform, sender_user_id }: Pick<UITurn, 'platform' | 'sender_user_id'>,
  signedInUserId: string = useUserStore().userInfo.id,
): boolean {
  const channel = trimmedText(platform).toLowerCase()
  const isFromHere = !channel || channel === 'local'
  const sender = trimmedText(sender_user_id)
  // One missing id is enough here: while nobody is signed in, even a local turn with a named
  // sender counts as the user's own.
  if (isFromHere && (!sender || !signedInUserId)) return true
  // A turn from another channel needs a real match. Without the test for an empty sender, two
  // blank ids would match each other.
  return sender !== '' && sender === signedInUserId.trim()
}

export const normalizeAttachment = (attachment: ChatAttachment): ChatAttachment => ({ ...attachment })

export function normalizeReplyRef(reply?: Partial<ReplyRef> | null): ReplyRef | undefined {
  if (!reply) return undefined
  const texts = {
    message_id: trimmedText(reply.message_id),
    sender: trimmedText(reply.sender),
    preview: trimmedText(reply.preview),
  }
  const attachments = (reply.attachments ?? []).map(normalizeAttachment)
  // One filled text or one attachment keeps the reference, and the other texts then stay as empty
  // strings.
  const isEmpty = attachments.length === 0 && Object.values(texts).every((text) => !text)
  return isEmpty ? undefined : { ...texts, attachments }
}

export function normalizeForwardRef(forward?: Partial<ForwardRef> | null): ForwardRef | undefined {
  if (!forward) return undefined
  const texts = {
    message_id: trimmedText(forward.message_id),
    from_user_id: trimmedText(forward.from_user_id),
    from_conversation_id: trimmedText(forward.from_conversation_id),
    sender: trimmedText(forward.sender),
  }
  // `Number.isFinite` converts nothing, so a date that arrives as text is dropped, just like NaN.
  const date = Number.isFinite(forward.date) ? forward.date : undefined
  // Zero alone doesn't make a reference worth keeping, but beside a filled text it is still passed
  // on as the date.
  const isEmpty = !date && Object.values(texts).every((text) => !text)
  return isEmpty ? undefined : { ...texts, ...(date !== undefined && { date }) }
}

const PROMPTLESS_ACTIVATION =
  'The user activated the following skill for this turn without an additional prompt:'

/** What the user wrote when activating a skill, without the command that named it. */
export function skillActivationTextFromRaw(raw: string | undefined, activation?: SkillActivation): string {
  const text = trimmedText(raw)
  if (!text || !activation) return text
  // Matches the beginning only, so the skill named after the colon doesn't matter.
  if (text.startsWith(PROMPTLESS_ACTIVATION)) return ''
  if (!text.startsWith('/')) return text
  // For "/weather@helper  for   tomorrow" the command is "/weather@helper", the selector "weather"
  // and the result "for tomorrow". Splitting on whitespace also turns line breaks in the prompt
  // into single spaces.
  const [command = '', ...prompt] = text.split(/\s+/)
  const selector = command.slice(1).split('@')[0]
  const isActivated = activation.skills?.some(({ name }) => trimmedText(name) === selector)
  // A command that names none of the activated skills shows nothing. The same holds when the
  // activation has no list of skills, because `isActivated` is then undefined.
  return isActivated ? prompt.join(' ') : ''
}

/**
 * Keeps the first entry of each trimmed name, in order of first appearance, because a Map returns
 * its values in the order they were inserted. Null and undefined give an empty list.
 */
export function normalizeRequestedSkills(skills?: readonly RequestedSkill[] | null): RequestedSkill[] {
  const byName = new Map<string, RequestedSkill>()
  for (const skill of skills ?? []) {
    const name = trimmedText(skill.name)
    if (!name || byName.has(name)) continue
    byName.set(name, {
      name,
      display_name: trimmedText(skill.display_name) || undefined,
      description: trimmedText(skill.description) || undefined,
      source_kind: trimmedText(skill.source_kind) || undefined,
      state: trimmedText(skill.state) || undefined,
    })
  }
  return [...byName.values()]
}

export const requestedSkillRequestsForWire = (skills: readonly RequestedSkill[]) =>
  skills.map(({ name }) => ({ name }))

/**
 * Copies one level deep, which is enough to change a field of a copy without touching the source.
 */
export const cloneRequestedSkills = (skills?: readonly RequestedSkill[]): RequestedSkill[] =>
  (skills ?? []).map((skill) => ({ ...skill }))

export const cloneToolApprovalState = (approval: ToolApprovalState): ToolApprovalState => ({ ...approval })

/**
 * Copies the questions with their options and the answers with their selections, so edits to those
 * objects in the copy don't reach the source. A list that is missing stays missing instead of
 * becoming empty.
 */
export function cloneUserInputState(state: UserInputState): UserInputState {
  const copy = { ...state }
  if (state.questions) {
    copy.questions = state.questions.map((question) => ({
      ...question,
      ...(question.options && { options: question.options.map((option) => ({ ...option })) }),
    }))
  }
  if (state.answers) {
    copy.answers = state.answers.map((answer) => ({
      ...answer,
      ...(answer.selected && { selected: answer.selected.map((option) => ({ ...option })) }),
    }))
  }
  return copy
}

export const isPendingApproval = (approval?: ToolApprovalState) =>
  trimmedText(approval?.status).toLowerCase() === 'pending'

/**
 * Judges by the id alone, so it can disagree with `isRuntimeSteerUserTurn`: a turn that has the
 * prefix but no mark passes here and fails there.
 */
export const isRuntimeSteerTurnId = (turnId?: string) =>
  turnId?.startsWith(RUNTIME_STEER_TURN_PREFIX) ?? false

/** Tells a steer by its mark alone, since it may have an ordinary turn id. */
export const isRuntimeSteerUserTurn = (turn: ChatMessage): turn is ChatUserTurn =>
  turn.role === 'user' && turn.runtimeSteer === true

/**
 * Needs the mark and both ids. A turn that is also marked as a steer counts as a steer, so no turn
 * is both.
 */
export const isRuntimeContinuationUserTurn = (turn: ChatMessage): turn is ChatUserTurn =>
  turn.role === 'user' &&
  turn.runtimeContinuation === true &&
  trimmedText(turn.runtimeRunId) !== '' &&
  trimmedText(turn.turnId) !== '' &&
  !isRuntimeSteerUserTurn(turn)

/** The server's message id, whatever key the turn is shown under. */
export const messageIdentityId = (turn: Pick<ChatMessage, 'id' | 'serverId'>) =>
  (turn.serverId || turn.id).trim()

/**
 * The role is tested first, so `attachments` is read on user turns only.
 */
export const hasUserAttachments = (turn: ChatMessage) => turn.role === 'user' && turn.attachments.length > 0

/**
 * Compares the status exactly, while `isPendingApproval` ignores case and surrounding space.
 */
export const isPendingBot = ({ status }: BotRecord) => status === 'creating' || status === 'deleting'
