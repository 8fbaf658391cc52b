/** The outside services that bots can be connected to. */
import { type CatalogApp, getBotsByBotIdConnectors, getConnectorsCatalog, getZindraApps } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { useQuery } from '@/lib/query'

export const useConnectorsCatalogQuery = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useQuery({
    key: ['connectors-catalog'],
    enabled: () => toValue(enabled),
    query: async ({ signal }) => (await getConnectorsCatalog({ signal, throwOnError: true })).data,
  })

/** The catalog's query, with its entries by type. */
export function useConnectorCatalog(enabled: MaybeRefOrGetter<boolean>) {
  const { data, error, isLoading, refetch } = useConnectorsCatalogQuery(enabled)
  const byType = computed(
    () => new Map((data.value ?? []).flatMap((entry) => (entry.type ? [[entry.type, entry] as const] : []))),
  )
  return { byType, error, isLoading, refetch }
}

export const useBotConnectorsQuery = (
  botId: MaybeRefOrGetter<string>,
  enabled: MaybeRefOrGetter<boolean> = true,
) =>
  useQuery(() => {
    const path = { bot_id: toValue(botId) }
    return {
      key: ['bot-connectors', path.bot_id],
      enabled: path.bot_id !== '' && toValue(enabled),
      query: async ({ signal }) =>
        (await getBotsByBotIdConnectors({ path, signal, throwOnError: true })).data.items ?? [],
    }
  })

/** Every app of the marketplace that offers a connector. */
export async function fetchConnectorApps(): Promise<CatalogApp[]> {
  const apps: CatalogApp[] = []
  for (let page = 1; ; page += 1) {
    const query = { component: 'connectors', limit: 100, page }
    const { data: found = [], total = 0 } = (await getZindraApps({ query, throwOnError: true })).data
    apps.push(...found)
    if (found.length === 0 || apps.length >= total) return apps
  }
}
