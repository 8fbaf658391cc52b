import type { BotConnectorBinding, CatalogApp, ConnectorCatalogEntry } from '@tavro/sdk'
import { slice } from '../core/state'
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
        credential_fields: [{ key: 'token', label: 'Token', required: true, secret: true }],
      },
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

const app = (app_id: string, name: string, description: string, ...connectors: string[]): CatalogApp => ({
  registry_id: 'tavro',
  app_id,
  name,
  description,
  connectors: connectors.map((type) => ({ type, required: true })),
})

/** The marketplace. */
export const CATALOG_APPS = [
  app('inbox-triage', 'Inbox triage', 'Sorts new mail and drafts the answers', 'postbox'),
  app('meeting-prep', 'Meeting prep', 'A briefing before each meeting', 'almanac', 'postbox'),
  app('issue-keeper', 'Issue keeper', 'Files, links and closes issues', 'tracker'),
  app('sheets', 'Sheets', 'Reads and writes spreadsheets'),
]

const binding = (bot: keyof typeof botIds, type: string, status: string): BotConnectorBinding => ({
  connection_id: stableId(`connection ${bot} ${type}`),
  connector_type: type,
  alias: type,
  enabled: true,
  status,
})

/** By bot id. */
export const connectorBindings = slice(
  'connector-bindings',
  () =>
    new Map<string, BotConnectorBinding[]>([
      [botIds.atlas, [binding('atlas', 'tracker', 'active'), binding('atlas', 'almanac', 'pending')]],
      [botIds.mira, [binding('mira', 'postbox', 'active')]],
    ]),
)
