/** Shared by the readers of an agent's model list. */

export const ACP_SESSION_RUNTIME = 'acp_agent'
export const CATALOG_TIMEOUT_MS = 15_000

/** The head of the agent's cache keys: invalidating it reloads the list for every folder and model. */
export const externalAgentModelsQueryKey = (runtime: string, botId: string, botAgentId: string) => [
  'external-agent-models',
  runtime,
  botId,
  botAgentId,
]

export const withCatalogTimeout = (signal: AbortSignal) =>
  AbortSignal.any([signal, AbortSignal.timeout(CATALOG_TIMEOUT_MS)])
