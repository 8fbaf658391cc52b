/** The one ACP agent that stands behind every profile. */
import type { AcpRuntimeStatus } from '@tavro/sdk'
import { Failure } from '../../core/failure'

const MODELS = [
  { id: 'pilot-2', name: 'Pilot 2', description: 'For most reviews', efforts: ['low', 'medium', 'high'] },
  { id: 'pilot-2-deep', name: 'Pilot 2 Deep', description: 'For large changes', efforts: ['high', 'max'] },
  { id: 'pilot-mini', name: 'Pilot mini', description: 'Quick, without reasoning', efforts: [] },
]

const MODES = [
  { id: 'review', name: 'Review', description: 'Reads and comments, changes nothing' },
  { id: 'fix', name: 'Fix', description: 'Mends what it finds, asking before each edit' },
]

const COMMANDS = [
  { name: 'review', description: 'Review a branch', input_hint: 'branch name' },
  { name: 'summary', description: 'Sum up the open remarks' },
]

export interface AcpChoices {
  modelId?: string
  effort?: string
  modeId?: string
}

/** The agent's models, efforts and modes, with the present choices. A choice that it doesn't offer is refused. */
export function acpOffer({ modelId, effort, modeId }: AcpChoices): AcpRuntimeStatus {
  const model = modelId ? MODELS.find(({ id }) => id === modelId) : MODELS[0]
  if (!model) throw new Failure(409, 'acp.model_unavailable')
  if (effort && !model.efforts.some((id) => id === effort))
    throw new Failure(409, 'acp.reasoning_effort_unavailable')
  if (modeId && !MODES.some(({ id }) => id === modeId)) throw new Failure(409, 'acp.mode_unavailable')
  return {
    models: {
      available_models: MODELS.map(({ id, name, description }) => ({ id, name, description })),
      current_model_id: model.id,
    },
    ...(model.efforts.length > 0 && {
      reasoning: {
        available_efforts: model.efforts.map((id) => ({ id })),
        current_effort: effort || model.efforts[0],
      },
    }),
    modes: { available_modes: MODES, current_mode_id: modeId || MODES[0]?.id, supported: true },
    available_commands: COMMANDS,
  }
}
