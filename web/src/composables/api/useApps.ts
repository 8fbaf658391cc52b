/** The apps of a bot and of the marketplace. Their streamed operations are in `useAppStream`. */
import type { QueryCache } from '@pinia/colada'
import {
  type BotAppList,
  type CatalogApp,
  getBotsByBotIdApps,
  getBotsByBotIdAppsByInstallationIdRemovalPreview,
  getZindraCategories,
  getZindraRegistriesByRegistryIdAppsByAppId,
  getZindraRegistriesByRegistryIdAppsByAppIdReleasesByRevision,
  postBotsByBotIdAppsByInstallationIdConnectorsByConnectorTypeApiKey,
  postBotsByBotIdAppsByInstallationIdConnectorsByConnectorTypeOauth,
  postBotsByBotIdAppsCheckUpdates,
} from '@tavro/sdk'
import { type MaybeRefOrGetter, toValue } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { apiErrorCorrelation, UserFacingError } from '@/lib/api-error'
import { useQuery } from '@/lib/query'
import { refreshOrDropQueries, refreshQueries } from '@/lib/refresh-queries'

/**
 * This text opens the key of a bot's app list, and `useBotApps.ts` spells it out by hand, so both
 * places have to change together.
 */
const BOT_APPS_QUERY_KEY = 'bot-apps'
const APP_CATEGORIES_QUERY_KEY = 'zindra-categories'
/**
 * The type admits `undefined` so that `has` can be asked about a request that got no response.
 * `undefined` is not a member, so such a failure does not count as a timeout.
 */
const gatewayTimeoutStatuses = new Set<number | undefined>([504, 524])

export const botAppsQueryKey = (botId: string) => [BOT_APPS_QUERY_KEY, botId]

export const invalidateBotApps = (queryCache: QueryCache, botId: string) =>
  refreshQueries(queryCache, botAppsQueryKey(botId))

/** Reloads a bot's connections: they are listed with their apps, and on their own for the chat's menus and logos. */
export const invalidateBotConnections = (queryCache: QueryCache, botId: string) =>
  refreshOrDropQueries(queryCache, botAppsQueryKey(botId), ['bot-connectors', botId])

export const useBotAppsQuery = (botId: MaybeRefOrGetter<string>) =>
  useQuery(() => {
    // Built once inside the options function, so the key, the `enabled` test and the request name
    // the same bot, and a new id leads to a new entry.
    const path = { bot_id: toValue(botId) }
    return {
      key: botAppsQueryKey(path.bot_id),
      enabled: path.bot_id !== '',
      // `throwOnError` makes a failed request reject. Without it the SDK resolves with an `error`
      // field, and the query would succeed with no data.
      query: async ({ signal }) => (await getBotsByBotIdApps({ path, signal, throwOnError: true })).data,
    }
  })

export const useAppCategoriesQuery = () =>
  useQuery({
    key: [APP_CATEGORIES_QUERY_KEY],
    // The first `data` is the SDK's wrapper around the response, the second a field of the body. A
    // body without that field gives an empty list.
    query: async ({ signal }) => (await getZindraCategories({ signal, throwOnError: true })).data.data ?? [],
  })

/** An app's current release, or the one that `revision` names. */
export async function fetchCatalogApp(registryId: string, appId: string, revision = ''): Promise<CatalogApp> {
  const path = { registry_id: registryId, app_id: appId }
  // An empty `revision`, which is also the default, is falsy and picks the route of the current
  // release.
  const answer = revision
    ? getZindraRegistriesByRegistryIdAppsByAppIdReleasesByRevision({
        path: { ...path, revision },
        throwOnError: true,
      })
    : getZindraRegistriesByRegistryIdAppsByAppId({ path, throwOnError: true })
  return (await answer).data
}

/**
 * Leaves out `throwOnError`, because the response status is needed to tell a timeout from other
 * failures, which are thrown on as they came.
 */
export async function checkAppUpdates(botId: string): Promise<BotAppList> {
  const { data, error, response } = await postBotsByBotIdAppsCheckUpdates({ path: { bot_id: botId } })
  if (data) return data
  if (!gatewayTimeoutStatuses.has(response?.status)) throw error
  // The new error carries translated text for the user, and the failed request's correlation data
  // is copied onto it so that the failure can still be traced.
  throw Object.assign(
    new UserFacingError(renderI18nMessage('apps.checkUpdatesTimedOut')),
    apiErrorCorrelation(error),
  )
}

export async function fetchAppRemovalPreview(botId: string, installationId: string) {
  const path = { bot_id: botId, installation_id: installationId }
  return (await getBotsByBotIdAppsByInstallationIdRemovalPreview({ path, throwOnError: true })).data
}

export async function beginAppConnectorOAuth(
  botId: string,
  installationId: string,
  connectorType: string,
  authMethod: string,
) {
  const { data } = await postBotsByBotIdAppsByInstallationIdConnectorsByConnectorTypeOauth({
    path: { bot_id: botId, installation_id: installationId, connector_type: connectorType },
    body: { auth_method: authMethod },
    throwOnError: true,
  })
  return data
}

/**
 * Changes nothing in the cache. A caller that wants the connection to show in the lists has to
 * refresh them, as `invalidateBotConnections` does.
 */
export async function createAppConnectorCredential(
  botId: string,
  installationId: string,
  connectorType: string,
  authMethod: string,
  fields: Record<string, string>,
) {
  const { data } = await postBotsByBotIdAppsByInstallationIdConnectorsByConnectorTypeApiKey({
    path: { bot_id: botId, installation_id: installationId, connector_type: connectorType },
    body: { auth_method: authMethod, fields },
    throwOnError: true,
  })
  return data
}
