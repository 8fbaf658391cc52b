/** How each tool call is shown, wherever one is: its words, its object, and what opens below it. */
import { asRecord } from '@/utils/records'
import type { ToolCallBlock } from '@/store/chat/types'
import { oneOf } from '@/utils/one-of'
import type { Translate } from '@/utils/translate'
import { type ToolDisplay, toolEntries } from './tool-entries'

export type { ToolDetail, ToolDisplay } from './tool-entries'

export interface ToolTitle {
  display: ToolDisplay
  /** The arguments are still arriving. */
  pending: boolean
  action: string
  showAction: boolean
  /** Action and target in one line. */
  label: string
}

export function getToolDisplay(block: ToolCallBlock): ToolDisplay {
  const name = block.toolName ?? ''
  const entry = Object.hasOwn(toolEntries, name)
    ? toolEntries[name]!(asRecord(block.input), block)
    : { actionKey: 'generic', target: name }
  return { actionKey: name, target: '', expandable: !entry.detail, ...entry }
}

const hasPendingText = oneOf(['write', 'edit', 'apply_patch'])

export function getToolTitle(block: ToolCallBlock, translate: Translate): ToolTitle {
  const display = getToolDisplay(block)
  const { actionKey, actionParams = {}, target } = display
  const pending = !block.done && !block.input
  const key = pending ? `pending.${hasPendingText(actionKey) ? actionKey : 'generic'}` : actionKey
  const action = translate(`chat.tools.${key}`, actionParams)
  const showAction = pending || !display.hideAction
  const label = [showAction && action, target].filter(Boolean).join(' ')
  return { display, pending, action, showAction, label }
}
