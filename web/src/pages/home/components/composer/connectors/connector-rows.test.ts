/*
 * Tests the order of the connector list, the route a connector leads to and the lookup that names
 * a tool's connector. The first and last share one catalog and one set of bindings.
 */
import { expect, it } from 'vitest'
import { connectorLookupOf } from '../../../composables/tool-calls/useConnectorLogos'
import { connectorAppRoute, connectorRows } from './connector-rows'

const catalog = [
  { type: 'mail', name: 'Mail', icon_url: ' https://a.test/m.png ' },
  { type: 'git' },
  { name: 'No type' },
  { type: 'cal' },
]
const bindings = [
  { connector_type: 'mail', alias: 'work', enabled: false, status: 'active' },
  { connector_type: 'git', alias: ' ', enabled: true, status: 'pending' },
  { connector_type: 'cal', alias: 'cal', enabled: true, status: 'active' },
  { connector_type: 'gone', alias: 'old' },
]

// Mail is switched off and git is pending, so only cal counts as connected. The other two keep
// their catalog order, and the entry without a type is left out.
it('lists usable connectors first', () => {
  expect(connectorRows(catalog, bindings).map(({ type, connected }) => [type, connected])).toEqual([
    ['cal', true],
    ['mail', false],
    ['git', false],
  ])
})

it('leads to an app only when it is the only one', () => {
  const apps = [
    { registry_id: 'r', app_id: 'a', connectors: [{ type: 'mail' }, { type: 'git' }] },
    { registry_id: 'r', app_id: 'b', connectors: [{ type: 'mail' }] },
  ]
  expect(connectorAppRoute(apps, { type: 'git' }, 'bot')).toMatchObject({
    params: { appId: 'a' },
    query: { botId: 'bot' },
  })
  // Two apps offer mail, so the route is a search by name; cal has no app and no name, so its type
  // is searched.
  expect(connectorAppRoute(apps, catalog[0]!, 'bot')).toEqual({
    name: 'zindra',
    query: { botId: 'bot', q: 'Mail' },
  })
  expect(connectorAppRoute(apps, { type: 'cal' }, 'bot')).toMatchObject({ query: { q: 'cal' } })
})

it('names the connector of a tool, also of one that is switched off or no longer offered', () => {
  const lookup = connectorLookupOf(catalog, bindings)
  // The alias is what precedes the first "__", after trimming; a name without an alias or without
  // the separator finds nothing.
  expect([' work__send__now', 'old__read', '__read', 'work'].map(lookup)).toEqual([
    { alias: 'work', name: 'Mail', iconUrl: 'https://a.test/m.png' },
    { alias: 'old', name: 'gone', iconUrl: '' },
    undefined,
    undefined,
  ])
})
