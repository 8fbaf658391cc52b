/** The answers to an agent's commands that are no message, and to "/permission". */
import type { RuntimeCommandResult } from '@tavro/sdk'
import type { CommandResult } from '@/store/chat/types'
import { Failure } from '../../core/failure'
import type { State } from '../../core/state'
import { quotaOf } from '../../world/agents'
import type { Chat } from '../../world/chats'
import { reportCompaction } from '../activity'
import { pause } from '../pace'
import { activeRun } from '../run'
import { agentOfSession, controlsOf, setMode } from './sessions'

const COMPACTION_MS = 1200
const TOKENS_PER_TURN = 2140

function status(state: State, { record, turns }: Chat): RuntimeCommandResult {
  const agent = agentOfSession(state, record)
  const [primary, secondary] = (agent?.record.reports_quota ? quotaOf(agent).windows : []).map((window) => ({
    usedPercent: window.used_percent,
    resetsAt: Date.parse(window.resets_at) / 1000,
  }))
  return {
    notice: 'last_observed',
    data: {
      session_id: record.id,
      model: record.preferred_external_model_id || record.preferred_chat_model_id || null,
      permission_mode: controlsOf(state, record).modes?.current_mode_id,
      status: activeRun(state, record.id) ? 'running' : 'idle',
      tokens: turns.length * TOKENS_PER_TURN,
      context_window: 272_000,
      limits: { primary, secondary },
    },
  }
}

export async function executeCommand(state: State, chat: Chat, name: string): Promise<RuntimeCommandResult> {
  const command = controlsOf(state, chat.record).commands?.find((offered) => offered.name === name)
  if (!command || command.kind === 'turn') throw new Failure(409, 'runtime_control.command_unavailable')
  if (chat.turns.length === 0) throw new Failure(409, 'runtime_control.thread_unavailable')
  if (name === 'status') return status(state, chat)
  if (name === 'skills') return { data: [{ name: 'changelog', description: 'Writes the changelog entry' }] }
  if (name === 'mcp') {
    return {
      data: [
        { name: 'tavro', status: 'connected' },
        { name: 'tide-data', authStatus: 'needs sign-in' },
      ],
    }
  }
  if (activeRun(state, chat.record.id)) throw new Failure(409, 'session_runtime.session_busy')
  reportCompaction(state, chat, true)
  await pause(state, COMPACTION_MS, state.uptime)
  reportCompaction(state, chat, false)
  return {}
}

/** Lists the session's modes, after setting the one that is named. */
export function permissionResult(state: State, { record }: Chat, modeId?: string): CommandResult {
  if (modeId) setMode(state, record, modeId, 'permission')
  const { available_modes = [], current_mode_id } = controlsOf(state, record).modes ?? {}
  return {
    kind: modeId ? 'permission_mode_changed' : 'permission_modes',
    items: available_modes.map(({ id, name = '', description, i18n_key }) => ({
      id,
      title: name,
      description,
      i18n_key,
      kind: id === current_mode_id ? 'runtime_mode_current' : 'runtime_mode',
    })),
  }
}
