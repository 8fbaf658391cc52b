/** The tools of a bot's workspace. */
import { type DependencyPreflightAnswer, postBotsByBotIdDependenciesPreflight } from '@tavro/sdk'
import { apiErrorCorrelation, type CorrelationIds } from '@/lib/api-error'

export type DependencyPreflight = DependencyPreflightAnswer & CorrelationIds

/** Asks whether tools are installed. It never starts the workspace; `workspace_state` says when that is needed. */
export async function preflightDependencies(
  botId: string,
  dependencyIds: string[],
  request: { headers?: Record<string, string>; signal?: AbortSignal } = {},
): Promise<DependencyPreflight> {
  const { data, response } = await postBotsByBotIdDependenciesPreflight({
    ...request,
    path: { bot_id: botId },
    body: { dependency_ids: dependencyIds },
    throwOnError: true,
  })
  return { ...data, ...apiErrorCorrelation({ body: data, response }) }
}
