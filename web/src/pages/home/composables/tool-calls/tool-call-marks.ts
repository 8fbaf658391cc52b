/** The marks beside a tool call: what the user decided about it, and how long it has been running. */
import type { ToolCallBlock } from '@/store/chat/types'
import type { Translate } from '@/utils/translate'

const APPROVAL_KEYS = new Map([
  ['pending', 'pendingApproval'],
  ['rejected', 'approvalDeclined'],
  ['cancelled', 'approvalCanceled'],
  ['canceled', 'approvalCanceled'],
  ['expired', 'approvalExpired'],
])
const USER_INPUT_KEYS = new Map([
  ['submitted', 'userInputSubmitted'],
  ['canceled', 'userInputCanceled'],
  ['failed', 'userInputFailed'],
  ['expired', 'userInputExpired'],
])

export function approvalLabel({ approval }: ToolCallBlock, t: Translate): string {
  if (!approval?.approval_id || approval.status === 'approved') return ''
  const key = APPROVAL_KEYS.get(approval.status)
  return key ? t(`chat.tools.${key}`) : approval.status
}

/** Whether the call was never made, since nobody allowed it. */
export const wasRefused = ({ approval }: ToolCallBlock) =>
  !!approval && approval.status !== 'pending' && APPROVAL_KEYS.has(approval.status)

export function userInputLabel({ userInput }: ToolCallBlock, t: Translate): string {
  if (!userInput?.user_input_id || userInput.status === 'pending') return ''
  return userInputStatusLabel(userInput.status, t)
}

function userInputStatusLabel(status: string, t: Translate): string {
  const key = USER_INPUT_KEYS.get(status.trim().toLowerCase())
  return key ? t(`chat.tools.${key}`) : status
}

export function elapsedLabel(block: ToolCallBlock, t: Translate): string {
  const { elapsed_time_seconds: seconds, running, approval, userInput } = block
  const isWaiting = approval?.status === 'pending' || userInput?.status === 'pending'
  if (typeof seconds !== 'number' || !running || isWaiting) return ''
  return t('chat.tools.elapsedRunning', { seconds: Math.floor(seconds) })
}
