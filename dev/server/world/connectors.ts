/*
 * Describes the connectors on offer and keeps a list of connections for each bot. `connectionsOf`
 * hands out the stored list itself, so changes made to it in place persist. `removeConnection`
 * puts a filtered copy in its place instead, so a list fetched before a removal is out of date
 * afterwards and must be fetched again.
 */
import type { BotConnectorBinding, ConnectorCatalogEntry } from '@tavro/sdk'
import { slice, type State } from '../core/state'
import { stableId } from '../seed/sections'
import { botIds } from './bots'

/** Made-up services. They have no logos: the stand-in asks nothing of the outside world. */
export const CONNECTOR_CATALOG: ConnectorCatalogEntry[] = [
  {
    type: 'postbox',
    name: 'Postbox',
    description: 'Reads and drafts mail',
    icon_url: '',
    auth_methods: [{ key: 'oauth', type: 'oauth2', label: 'Sign in' }],
  },
  {
    type: 'tracker',
    name: 'Tracker',
    description: 'Issues and milestones',
    icon_url: '',
    auth_methods: [
      {
        key: 'token',
        type: 'api_key',
        label: 'Access token',
        credential_fields: [
          {
            key: 'token',
            label: 'Token',
            description: 'Begins with trk_',
            pattern: '^trk_',
            required: true,
            secret: true,
          },
          {
            key: 'region',
            label: 'Region',
            input_type: 'select',
            options: ['Europe', 'Americas'],
            default_value: 'Europe',
          },
        ],
      },
      { key: 'oauth', type: 'oauth2', label: 'Sign in' },
    ],
  },
  {
    type: 'almanac',
    name: 'Almanac',
    description: 'Calendars and meeting rooms',
    icon_url: '',
    auth_methods: [{ key: 'oauth', type: 'oauth2', label: 'Sign in' }],
  },
]

/**
 * The id is made from the bot's key and the connector type alone, such as `connection atlas
 * tracker`, so a second seeded binding of the same type on one bot would use the same text. `type`
 * should match an entry of the catalog and also serves as the alias.
 */
const binding = (bot: keyof typeof botIds, type: string, status: string): BotConnectorBinding => ({
  connection_id: stableId(`connection ${bot} ${type}`),
  connector_type: type,
  alias: type,
  enabled: true,
  status,
})

/** Keyed by bot id. */
const connectorBindings = slice(
  'connector-bindings',
  () =>
    new Map<string, BotConnectorBinding[]>([
      [botIds.atlas, [binding('atlas', 'tracker', 'active'), binding('atlas', 'almanac', 'pending')]],
      [botIds.mira, [binding('mira', 'postbox', 'active')]],
    ]),
)

export function connectionsOf(state: State, botId: string): BotConnectorBinding[] {
  const byBot = connectorBindings(state)
  // Stores an empty list on the first request, so that a connection pushed into the result is
  // kept. It also makes the non-null assertion below hold.
  if (!byBot.has(botId)) byBot.set(botId, [])
  return byBot.get(botId)!
}

/**
 * Compares by identity, so pass the very object found in the list of `connectionsOf`. A copy or
 * undefined removes nothing.
 */
export function removeConnection(state: State, botId: string, connection: BotConnectorBinding | undefined) {
  connectorBindings(state).set(
    botId,
    connectionsOf(state, botId).filter((each) => each !== connection),
  )
}
