/*
 * Serves the fixed list of models that an agent can choose from. The agent is looked up first, and
 * its runtime then picks the entry in the table; a runtime without an entry yields an empty list,
 * not an error.
 */
import type { AgentModel } from '@tavro/sdk'
import { dataPlane, get } from '../core/route'
import { usableAgent } from '../world/agents'

/**
 * Spread into a model's entry. `withEfforts('high', 'medium', 'high', 'max')` gives the default
 * `high` and three efforts, `{ id: 'medium' }` and so on, in the order given. The default is not
 * checked against the list.
 */
const withEfforts = (default_reasoning_effort: string, ...ids: string[]) => ({
  default_reasoning_effort,
  reasoning_efforts: ids.map((id) => ({ id })),
})

/** The models of each direct runtime, with made-up names. */
const MODELS: Record<string, AgentModel[]> = {
  codex: [
    {
      id: 'coder',
      name: 'Coder',
      description: 'For long work on code',
      default: true,
      ...withEfforts('medium', 'low', 'medium', 'high', 'xhigh'),
    },
    {
      id: 'coder-mini',
      name: 'Coder mini',
      description: 'For small edits',
      ...withEfforts('', 'low', 'high'),
    },
  ],
  'claude-code': [
    {
      id: 'balanced',
      resolved_model_id: 'balanced-4',
      name: 'Balanced',
      default: true,
      ...withEfforts('high', 'low', 'medium', 'high'),
    },
    {
      id: 'thorough',
      resolved_model_id: 'thorough-4',
      name: 'Thorough',
      ...withEfforts('high', 'medium', 'high', 'max'),
    },
    { id: 'quick', resolved_model_id: 'quick-4', name: 'Quick', unavailable_permission_modes: ['auto'] },
  ],
  'grok-build': [{ id: 'builder', name: 'Builder', default: true }],
}

export default dataPlane(
  get('/bots/{bot_id}/agents/{id}/models', { needs: 'chat' }, ({ state, bot, params }) => ({
    models: MODELS[usableAgent(state, bot.id, params.id).record.runtime] ?? [],
  })),
)
