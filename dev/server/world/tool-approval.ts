import type { ToolApprovalConfig } from '@tavro/sdk'
import { slice, type State } from '../core/state'
import type { Bot } from './bots'

const policies = slice('tool-approval', () => new Map<string, ToolApprovalConfig>())

export function setToolApproval(state: State, bot: Bot, targetId: string, config: ToolApprovalConfig) {
  policies(state).set(`${bot.id} ${targetId}`, config)
}

/** The approval settings of a workspace target; undefined while it has the defaults of its kind. */
export function toolApprovalOf(state: State, bot: Bot, targetId: string) {
  const config = policies(state).get(`${bot.id} ${targetId}`)
  return (
    config && {
      tool_approval: { read: config.read.mode, write: config.write.mode, exec: config.exec.mode },
      tool_approval_config: config,
    }
  )
}
