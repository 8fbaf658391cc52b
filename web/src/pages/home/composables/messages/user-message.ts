/** The content of the bubble of a user's message. */
import type { ChatUserTurn } from '@/store/chat/types'
import { runtimeGoalObjective } from '@/utils/runtime-goal'
import { isImageAttachment, resolveUrl } from './media-address'

/** The server names attached files in the text, for the bot. The user sees the files themselves. */
const ATTACHMENT_MARK = /^\s*\[attachment:\w+\]\s/
const PROMPTLESS_ACTIVATION =
  'The user activated the following skill for this turn without an additional prompt:'

export const cleanUserText = (text: string) =>
  text
    .split('\n')
    .filter((line) => !ATTACHMENT_MARK.test(line))
    .join('\n')
    .trim()

/** The names of the skills that the message activates; none for any other message. */
export function activatedSkills({ skillActivation }: ChatUserTurn): string[] | undefined {
  if (!skillActivation) return undefined
  const names = (skillActivation.skills ?? []).map(
    ({ name, display_name }) => display_name?.trim() || name || '',
  )
  return names.filter(Boolean)
}

export function userBubbleText(turn: ChatUserTurn, goalRuntime = ''): { text: string; isGoal: boolean } {
  const text = cleanUserText(turn.text)
  const objective = runtimeGoalObjective(text, goalRuntime)
  if (objective) return { text: objective, isGoal: true }
  const { skillActivation } = turn
  const prompt = skillActivation?.prompt?.trim()
  const isCommand = text.startsWith('/') || text.startsWith(PROMPTLESS_ACTIVATION)
  return { text: !skillActivation ? text : prompt || (isCommand ? '' : text), isGoal: false }
}

/** The picture of the message that this one answers. */
export function replyThumbnail({ reply }: ChatUserTurn): string {
  const urls = reply?.attachments.filter(isImageAttachment).map(resolveUrl)
  return urls?.find(Boolean) ?? ''
}
