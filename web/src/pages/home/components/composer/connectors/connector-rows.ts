import type { BotConnectorBinding, CatalogApp, ConnectorCatalogEntry } from '@tavro/sdk'
import type { RouteLocationRaw } from 'vue-router'

export type ConnectorRow = ConnectorCatalogEntry & { connected: boolean }

/** The connectors of the catalog, the connected ones first. */
export function connectorRows(
  catalog: readonly ConnectorCatalogEntry[],
  bindings: readonly BotConnectorBinding[],
) {
  const usable = bindings.filter(({ enabled, status }) => enabled && status === 'active')
  return catalog
    .filter(({ type }) => type)
    .map((entry): ConnectorRow => ({
      ...entry,
      connected: usable.some((bound) => bound.connector_type === entry.type),
    }))
    .sort((a, b) => Number(b.connected) - Number(a.connected))
}

/** Leads to the app that offers the connector, or to a search if there is none or more than one. */
export function connectorAppRoute(
  apps: readonly CatalogApp[],
  connector: ConnectorCatalogEntry,
  botId: string,
): RouteLocationRaw {
  const [app, another] = apps.filter(({ connectors }) =>
    connectors?.some(({ type }) => type === connector.type),
  )
  if (!app || another) return { name: 'zindra', query: { botId, q: connector.name || connector.type } }
  return {
    name: 'zindra-app-detail',
    params: { registryId: app.registry_id, appId: app.app_id },
    query: { botId },
  }
}
