/** Finds the connector behind a tool call, so that its row can show whose tool it is. */
import type { BotConnectorBinding, ConnectorCatalogEntry } from '@tavro/sdk'
import {
  computed,
  hasInjectionContext,
  inject,
  type InjectionKey,
  provide,
  type Ref,
  shallowRef,
  watch,
} from 'vue'
import { useBotConnectorsQuery, useConnectorsCatalogQuery } from '@/composables/api/useConnectors'
import { preloadProviderIcons } from '@/lib/provider-icon-cache'
import { useCapabilitiesStore } from '@/store/capabilities'
import type { ChatViewTarget } from '@/store/chat/types'
import { trimmedText } from '@/utils/records'

export interface ConnectorIdentity {
  alias: string
  name: string
  iconUrl: string
}
export type ConnectorLookup = (toolName: string) => ConnectorIdentity | undefined

/** A connector's tools carry its alias, then this, before their own names. */
const ALIAS_SEPARATOR = '__'
/** The chat pane offers its bot's connectors to everything inside it. */
export const connectorLookupKey: InjectionKey<Readonly<Ref<ConnectorLookup>>> = Symbol('connector-lookup')
const emptyLookup: ConnectorLookup = () => undefined
const nothing = shallowRef(emptyLookup)

export function connectorAliasOf(toolName: string): string {
  const end = toolName.indexOf(ALIAS_SEPARATOR)
  return end > 0 ? toolName.slice(0, end) : ''
}

/** Bindings that are switched off count too: their earlier calls are still in the transcript. */
export function connectorLookupOf(
  catalog: readonly ConnectorCatalogEntry[],
  bindings: readonly BotConnectorBinding[],
): ConnectorLookup {
  const byAlias = new Map<string, ConnectorIdentity>()
  for (const binding of bindings) {
    const alias = trimmedText(binding.alias)
    const type = trimmedText(binding.connector_type)
    const entry = catalog.find((known) => known.type === type)
    if (alias)
      byAlias.set(alias, {
        alias,
        name: trimmedText(entry?.name) || type || alias,
        iconUrl: trimmedText(entry?.icon_url),
      })
  }
  return byAlias.size > 0 ? (toolName) => byAlias.get(connectorAliasOf(toolName.trim())) : emptyLookup
}

export function provideConnectorLogos(target: () => ChatViewTarget): Readonly<Ref<ConnectorLookup>> {
  const capabilities = useCapabilitiesStore()
  void capabilities.load()
  const enabled = () => capabilities.connectors && target().botId !== ''
  const { data: catalog } = useConnectorsCatalogQuery(enabled)
  const { data: bindings } = useBotConnectorsQuery(() => target().botId, enabled)
  watch(catalog, (entries = []) => preloadProviderIcons(entries.map(({ icon_url }) => icon_url)), {
    immediate: true,
  })

  const lookup = computed(() => connectorLookupOf(catalog.value ?? [], bindings.value ?? []))
  provide(connectorLookupKey, lookup)
  return lookup
}

export const useConnectorLogos = (): Readonly<Ref<ConnectorLookup>> =>
  hasInjectionContext() ? inject(connectorLookupKey, nothing) : nothing
