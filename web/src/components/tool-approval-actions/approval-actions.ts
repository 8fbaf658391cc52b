import type { ToolApprovalOption } from '@/store/chat/types'

export interface ApprovalAction {
  key: string
  /** Its key in the catalog of texts. */
  labelKey: string
  approves: boolean
  optionId?: string
  /** The agent's own name for the action. */
  agentName?: string
}

const KINDS: Record<string, [labelKey: string, approves: boolean]> = {
  allow_once: ['chat.approval.option.allowOnce', true],
  allow_always: ['chat.approval.option.allowAlways', true],
  reject_once: ['chat.approval.option.rejectOnce', false],
  reject_always: ['chat.approval.option.rejectAlways', false],
}
const APPROVE: ApprovalAction = { key: 'approve', labelKey: 'chat.tools.approve', approves: true }
const REJECT: ApprovalAction = { key: 'reject', labelKey: 'chat.tools.reject', approves: false }

/**
 * The buttons of an approval. An agent may offer ways of its own; whatever it offers, the user can always reject. An
 * option of an unknown kind counts as a rejection.
 */
export function approvalActions(options: readonly Partial<ToolApprovalOption>[] = []): ApprovalAction[] {
  const offered = options.flatMap(({ id = '', kind = '', name = '' }) => {
    if (!id.trim()) return []
    const [labelKey, approves] = KINDS[kind.trim().toLowerCase()] ?? [REJECT.labelKey, false]
    return { key: `option:${id}`, labelKey, approves, optionId: id, agentName: name.trim() || id }
  })
  if (offered.length === 0) return [REJECT, APPROVE]
  return offered.every(({ approves }) => approves) ? [...offered, REJECT] : offered
}
