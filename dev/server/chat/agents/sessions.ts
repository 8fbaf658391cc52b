/** A session that an external agent answers keeps its choices in its runtime metadata. */
import type { AcpRuntimeStatus, RuntimeControls } from '@tavro/sdk'
import { asText } from '@/utils/records'
import { Failure } from '../../core/failure'
import type { State } from '../../core/state'
import { agents, usableAgent } from '../../world/agents'
import type { SessionRecord } from '../../world/session'
import { workdirs } from '../workdirs'
import { type AcpChoices, acpOffer } from './acp'
import { directControls } from './direct'

export const agentOfSession = (state: State, record: SessionRecord) =>
  agents(state).get(record.bot_agent_id ?? '')

export const isPlanning = (record: SessionRecord) => record.runtime_metadata.collaboration_mode === 'plan'

const acpChoicesOf = ({ runtime_metadata }: SessionRecord): AcpChoices => ({
  modelId: asText(runtime_metadata.acp_model_id),
  effort: asText(runtime_metadata.acp_reasoning_effort),
  modeId: asText(runtime_metadata.permission_mode),
})

export function acpStatusOf(state: State, record: SessionRecord): AcpRuntimeStatus {
  if (record.runtime_type !== 'acp_agent') throw new Failure(409, 'acp.request_invalid')
  const { acp_agent_id, project_path } = record.runtime_metadata
  return {
    ...acpOffer(acpChoicesOf(record)),
    session_id: record.id,
    agent_id: (agentOfSession(state, record)?.record.metadata.provider ?? asText(acp_agent_id)).toLowerCase(),
    project_path: asText(project_path),
  }
}

export function changeAcp(state: State, record: SessionRecord, change: AcpChoices): AcpRuntimeStatus {
  acpStatusOf(state, record)
  const choices = { ...acpChoicesOf(record), ...change }
  // Another model may not know the effort that was chosen for the last one.
  const efforts = acpOffer({ modelId: choices.modelId }).reasoning?.available_efforts
  if (change.modelId && !efforts?.some(({ id }) => id === choices.effort)) choices.effort = undefined
  acpOffer(choices)
  Object.assign(record.runtime_metadata, {
    acp_model_id: choices.modelId,
    acp_reasoning_effort: choices.effort,
    permission_mode: choices.modeId,
  })
  return acpStatusOf(state, record)
}

export function controlsOf(state: State, record: SessionRecord): RuntimeControls {
  if (record.runtime_type === 'acp_agent') {
    const { modes, available_commands = [] } = acpStatusOf(state, record)
    return {
      session_id: record.id,
      commands: available_commands.map((command) => ({ ...command, kind: 'turn' })),
      modes: { ...modes, kind: 'session' },
      capabilities: {},
    }
  }
  const modeId =
    asText(record.runtime_metadata.permission_mode) ||
    agentOfSession(state, record)?.record.metadata.permission_mode
  return {
    session_id: record.id,
    ...directControls(record.runtime_type, { modeId, isPlanning: isPlanning(record) }),
  }
}

export function setMode(state: State, record: SessionRecord, modeId: string, kind: 'permission' | 'plan') {
  const controls = controlsOf(state, record)
  const offered = (kind === 'plan' ? controls.plan_mode : controls.modes)?.available_modes
  if (!offered?.some(({ id }) => id === modeId)) throw new Failure(409, 'runtime_control.mode_unavailable')
  record.runtime_metadata[kind === 'plan' ? 'collaboration_mode' : 'permission_mode'] = modeId
}

/** Checks a new session of an external agent, and completes its record. */
export function admitAgentSession(state: State, record: SessionRecord) {
  if (record.bot_agent_id) {
    const { runtime } = usableAgent(state, record.bot_id, record.bot_agent_id).record
    if ((runtime === 'acp' ? 'acp_agent' : runtime) !== record.runtime_type) {
      throw new Failure(400, 'bot_agent.invalid_runtime')
    }
  }
  const workdir = workdirs(state).get(record.workdir_id ?? '')
  if (workdir && workdir.targetId !== 'native')
    throw new Failure(409, 'external_agent.container_workspace_required')
  if (workdir) record.runtime_metadata.project_path = workdir.path
  const { modes } = controlsOf(state, record)
  setMode(state, record, modes?.current_mode_id ?? '', 'permission')
}
