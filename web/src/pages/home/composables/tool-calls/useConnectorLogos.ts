/** Finds the connector behind a tool call, so that its row can show whose tool it is. */
import { hasInjectionContext, inject, type InjectionKey, type Ref, shallowRef } from 'vue'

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

export const useConnectorLogos = (): Readonly<Ref<ConnectorLookup>> =>
  hasInjectionContext() ? inject(connectorLookupKey, nothing) : nothing
