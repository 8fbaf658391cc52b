/** Puts the command-line tool of a new bot's agent into its workspace, without asking anything. */
import { type BotAgent, postBotsByBotIdContainerStart } from '@tavro/sdk'
import { preflightDependencies } from '@/composables/api/useWorkspaceDependencies'
import { renderI18nMessage } from '@/i18n/catalogs'
import { apiErrorCorrelation, UserFacingError } from '@/lib/api-error'
import {
  agentDependencyRequirement,
  type EnableFlowStep,
  resolveEnableFlowStep,
} from '@/utils/dependency-enable-flow'
import { callOptions, type Creation } from './creation'

const preflightText = (key: string, name = '') =>
  renderI18nMessage(`bots.dependencies.preflight.${key}`, { name })

/** `decidedBy` gives the ids to quote to support. */
const refusal = (text: string, decidedBy?: unknown) =>
  Object.assign(new UserFacingError(text), apiErrorCorrelation(decidedBy))

export async function installCreatedAgent(creation: Creation, botId: string, agent: BotAgent) {
  const requirement = agentDependencyRequirement(agent)
  if (!requirement) throw refusal(preflightText('failed'))
  const call = callOptions(creation)
  const preflight = () => preflightDependencies(botId, [requirement.dependencyId], call)

  let answer = await preflight()
  if (answer.workspace_state === 'not_running') {
    await postBotsByBotIdContainerStart({ ...call, path: { bot_id: botId } })
    answer = await preflight()
  }
  const step = resolveEnableFlowStep(requirement, answer)
  if (step.kind === 'satisfied') return
  throw refusal(obstacleText(step), answer)
}

function obstacleText(step: EnableFlowStep): string {
  if (step.kind === 'platform_unsupported') return preflightText('platformUnsupported', step.item.name)
  if (step.kind !== 'workspace') return preflightText('failed')
  return preflightText(step.state === 'missing' ? 'workspaceMissingTitle' : 'workspaceNotRunningTitle')
}
