/** The model and the computer that a message asks for. Its session remembers both. */
import { Failure } from '../core/failure'
import type { State } from '../core/state'
import type { Bot } from '../world/bots'
import { workspaceTargetsOf } from '../world/computers'
import { preferModel, type SessionRecord } from '../world/session'
import { workdirs } from './workdirs'

interface Choices {
  model_id?: string
  reasoning_effort?: string
  workspace_target_id?: string
}

/** Refuses a computer that the bot can't work on now. A chat in a folder runs where the folder is. */
export function applyChoices(state: State, bot: Bot, record: SessionRecord, choices: Choices) {
  const targetId = workdirs(state).get(record.workdir_id ?? '')?.targetId ?? choices.workspace_target_id
  if (targetId) {
    const target = workspaceTargetsOf(state, bot).find(({ target_id }) => target_id === targetId)
    if (!target) throw new Failure(404, 'workspace_target.not_found')
    if (!target.online) throw new Failure(409, 'workspace_target.offline')
    record.metadata.workspace_target = { target_id: targetId, kind: target.kind, name: target.name }
  }
  preferModel(record, {
    preferred_chat_model_id: choices.model_id,
    preferred_reasoning_effort: choices.reasoning_effort,
  })
}
