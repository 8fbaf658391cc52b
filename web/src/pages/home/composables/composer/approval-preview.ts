/** What the user sees of a tool call before allowing it. */
import { trimmedText } from '@/utils/records'
import type { ToolCallBlock } from '@/store/chat/types'
import type { Translate } from '@/utils/translate'
import { getToolDisplay, type ToolDetail } from '../tool-calls/tool-display'
import type { PendingApprovalItem } from './usePendingApprovals'

type HasText = (key: string) => boolean

export interface ApprovalPreview {
  title: string
  target: string
  fullTarget?: string
  code?: { text: string; language: string }
  /** Draws what the tool is given. Without a view of its own, a tool has the general one. */
  detail?: { view?: ToolDetail }
}

const isText = (value: unknown) => typeof value === 'string' && value !== ''
/** Whether the tool's own view shows what the tool is given. Most views show answers, which are not there yet. */
const SHOWS_INPUT: Record<string, (input: Record<string, unknown>) => boolean> = {
  write: ({ content }) => isText(content),
  edit: ({ old_text, new_text }) => typeof old_text === 'string' || typeof new_text === 'string',
  apply_patch: ({ patch }) => isText(patch),
  send: ({ message }) => typeof message !== 'string',
}

export function approvalPreview(
  { toolName, input = {}, block }: PendingApprovalItem,
  t: Translate,
  te: HasText,
): ApprovalPreview {
  if (toolName === 'permission') {
    const request = trimmedText(input.request)
    return {
      title: trimmedText(input.title) || t('chat.approval.permissionRequest'),
      target: '',
      code: request ? { text: request, language: trimmedText(input.request_lang) || 'text' } : undefined,
    }
  }
  const { actionKey, actionParams, target, fullTarget, detail } = getToolDisplay(block)
  const capability = `bots.toolApproval.toolNames.${toolName}`
  const { command } = input
  const isCommand = toolName === 'exec'
  const isPathAlone = Object.entries(input).every(
    ([name, value]) => !value || (name === 'path' && value === fullTarget),
  )
  return {
    title: te(capability) ? t(capability) : t(`chat.tools.${actionKey}`, actionParams ?? {}),
    target: isCommand ? '' : target,
    fullTarget,
    code: isCommand && isText(command) ? { text: String(command), language: 'bash' } : undefined,
    detail:
      isCommand || isPathAlone ? undefined : { view: SHOWS_INPUT[toolName]?.(input) ? detail : undefined },
  }
}

/** Where the tool would run. */
export function executionPlace({ execution_location: place }: ToolCallBlock, t: Translate): string {
  if (!place) return ''
  return place.kind === 'native' ? t('bots.remoteRuntime.nativeWorkspace') : (place.name?.trim() ?? '')
}
