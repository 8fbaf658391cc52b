/** Puts the command-line tool of a new bot's agent into its workspace, without asking anything. */
import {
  type BotAgent,
  getZindraRegistriesByRegistryIdAppsByAppId,
  postBotsByBotIdContainerStart,
} from '@tavro/sdk'
import { until } from '@vueuse/core'
import { preflightDependencies } from '@/composables/api/useWorkspaceDependencies'
import { renderI18nMessage } from '@/i18n/catalogs'
import { apiErrorCorrelation, UserFacingError } from '@/lib/api-error'
import { resolveApiErrorMessage } from '@/lib/api-error-text'
import { useAppOperationsStore } from '@/store/app-operations'
import { botAgentName } from '@/utils/bot-agents'
import {
  agentDependencyRequirement,
  DEPENDENCY_REGISTRY,
  type EnableFlowStep,
  resolveEnableFlowStep,
} from '@/utils/dependency-enable-flow'
import { callOptions, type Creation } from './creation'

const VIEWER_ID = 'bot-create-progress'

const preflightText = (key: string, name = '') =>
  renderI18nMessage(`bots.dependencies.preflight.${key}`, { name })

/** An error to show to the user. `decidedBy` is the answer whose ids the user can quote to support. */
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
  if (step.kind !== 'install') throw refusal(obstacleText(step), answer)

  await installTool(creation, botId, requirement.dependencyId, botAgentName(agent))
  answer = await preflight()
  if (resolveEnableFlowStep(requirement, answer).kind !== 'satisfied')
    throw refusal(preflightText('failed'), answer)
}

async function currentRevision(creation: Creation, appId: string): Promise<string> {
  const loadError = renderI18nMessage('zindra.loadError')
  const { data, response } = await getZindraRegistriesByRegistryIdAppsByAppId({
    ...callOptions(creation),
    path: { registry_id: DEPENDENCY_REGISTRY, app_id: appId },
  }).catch((error: unknown) => {
    throw refusal(resolveApiErrorMessage(error, loadError), error)
  })
  if (!data.revision) throw refusal(loadError, response)
  return data.revision
}

async function installTool(creation: Creation, botId: string, appId: string, name: string) {
  const install = { registryId: DEPENDENCY_REGISTRY, appId, revision: await currentRevision(creation, appId) }
  const { teamId, life } = creation
  const operations = useAppOperationsStore()
  const { kind, operation } = operations.start({
    botId,
    teamId,
    registryId: DEPENDENCY_REGISTRY,
    appId,
    name,
    action: 'install',
    install,
  })
  if (kind === 'busy') throw refusal(renderI18nMessage('apps.busy'))
  if (!operation) throw refusal(preflightText('failed'))

  // With a viewer, the operation raises no toast of its own.
  operations.view(operation.key, VIEWER_ID)
  // A sign-out forgets the operation while it still counts as running.
  const forgotten = new Promise((resolve) => life.signal.addEventListener('abort', resolve, { once: true }))
  await Promise.race([until(() => operation.status).not.toBe('running'), forgotten])
  operations.unview(operation.key, VIEWER_ID)
  if (operation.status !== 'done' || operation.result !== 'installed') {
    throw refusal(operation.error || renderI18nMessage('apps.progress.failedTitle'), operation.errorDetails)
  }
}

function obstacleText(step: EnableFlowStep): string {
  if (step.kind === 'platform_unsupported') return preflightText('platformUnsupported', step.item.name)
  if (step.kind !== 'workspace') return preflightText('failed')
  return preflightText(step.state === 'missing' ? 'workspaceMissingTitle' : 'workspaceNotRunningTitle')
}
