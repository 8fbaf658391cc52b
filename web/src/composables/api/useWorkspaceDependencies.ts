/** The tools of a bot's workspace. Their streamed operations are in `useWorkspaceDependencyStream`. */
import type { QueryCache } from '@pinia/colada'
import {
  type DependencyPreflightAnswer,
  getBotsByBotIdDependencies,
  getBotsByBotIdDependenciesByDepIdScript,
  getWorkspaceDependencies,
  postBotsByBotIdDependenciesByDepIdRollback,
  postBotsByBotIdDependenciesPreflight,
} from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { apiErrorCorrelation, type CorrelationIds } from '@/lib/api-error'
import { useQuery } from '@/lib/query'
import { refreshQueries } from '@/lib/refresh-queries'

/**
 * The preflight answer together with the ids that identify its request.
 */
export type DependencyPreflight = DependencyPreflightAnswer & CorrelationIds

/**
 * The query and `invalidateBotDependencies` must build the same key, or a refresh would miss the
 * list on screen.
 */
export const botDependenciesQueryKey = (botId: string) => ['bot-dependencies', botId]

export const invalidateBotDependencies = (queryCache: QueryCache, botId: string) =>
  refreshQueries(queryCache, botDependenciesQueryKey(botId))

export const useBotDependenciesQuery = (
  botId: MaybeRefOrGetter<string>,
  enabled: MaybeRefOrGetter<boolean> = true,
) =>
  useQuery(() => {
    // The bot id is read once per evaluation, so the key, the `enabled` check and the request all
    // agree on it.
    const path = { bot_id: toValue(botId) }
    return {
      key: botDependenciesQueryKey(path.bot_id),
      enabled: path.bot_id !== '' && toValue(enabled),
      query: async ({ signal }) =>
        (await getBotsByBotIdDependencies({ path, signal, throwOnError: true })).data,
    }
  })

/** The published definitions, which are the same for every bot. */
export const useDependencyCatalogQuery = (enabled: MaybeRefOrGetter<boolean>) =>
  useQuery({
    key: ['workspace-dependency-catalog'],
    // The options are a plain object here, so `enabled` has to be a getter to follow its source.
    enabled: () => toValue(enabled),
    query: async ({ signal }) => (await getWorkspaceDependencies({ signal, throwOnError: true })).data,
  })

/** Asks whether tools are installed. It never starts the workspace; `workspace_state` says when that is needed. */
export async function preflightDependencies(
  botId: string,
  dependencyIds: string[],
  request: { headers?: Record<string, string>; signal?: AbortSignal } = {},
): Promise<DependencyPreflight> {
  // The caller's headers and signal are spread first, so they cannot replace the path, the body or
  // `throwOnError`.
  const { data, response } = await postBotsByBotIdDependenciesPreflight({
    ...request,
    path: { bot_id: botId },
    body: { dependency_ids: dependencyIds },
    throwOnError: true,
  })
  // The ids come last and win over fields of the same name in the answer.
  return { ...data, ...apiErrorCorrelation({ body: data, response }) }
}

/**
 * Does not touch the cached list; `invalidateBotDependencies` is what brings that up to date
 * afterwards.
 */
export async function rollbackDependency(botId: string, depId: string) {
  const path = { bot_id: botId, dep_id: depId }
  return (await postBotsByBotIdDependenciesByDepIdRollback({ path, throwOnError: true })).data
}

export async function fetchDependencyScript(
  botId: string,
  depId: string,
  action: string,
  definitionRevision = '',
) {
  const path = { bot_id: botId, dep_id: depId }
  // An empty revision is sent as undefined, so the request names none.
  const query = { action, definition_revision: definitionRevision || undefined }
  return (await getBotsByBotIdDependenciesByDepIdScript({ path, query, throwOnError: true })).data
}
