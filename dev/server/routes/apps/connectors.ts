/** A bot's connections to outside services, and the page on which such a service asks for consent. */
import { randomUUID } from 'node:crypto'
import type { BotConnectorBinding } from '@tavro/sdk'
import type { Call } from '../../core/call'
import { Failure } from '../../core/failure'
import { plainPages } from '../../core/reply'
import { dataPlane, del, get, patch, post, site } from '../../core/route'
import { liveSlice } from '../../core/state'
import { installationOf, installedRelease } from '../../world/apps/installations'
import { connectionsOf, CONNECTOR_CATALOG, removeConnection } from '../../world/connectors'

type AnyCall = Call<object>

const MANAGE = { needs: 'manage' } as const
const APP_CONNECTOR = '/bots/{bot_id}/apps/{installation_id}/connectors/{connector_type}'
const CONSENT_PAGE = '/connector-consent'

/** Connections that wait for consent, keyed by the secret in the consent page's address. */
const consents = liveSlice(() => new Map<string, BotConnectorBinding>())

/**
 * Searches the connections of the bot in the address, so an id that belongs to another bot gives
 * 404. Callers change the returned object in place.
 */
function ownConnection({ state, bot, params }: AnyCall): BotConnectorBinding {
  const found = connectionsOf(state, bot.id).find(
    ({ connection_id }) => connection_id === params.connection_id,
  )
  if (!found) throw new Failure(404, 'connector.not_found')
  return found
}

/**
 * Checks an app's request before a connection is touched. The type has to be in the catalog and
 * also among the connectors of the installed release, otherwise 404; a method whose key exists but
 * is of another kind gives 400.
 */
function authMethodOf({ state, bot, params }: AnyCall, key: string, kind: string) {
  const { connectors } = installedRelease(installationOf(state, bot.id, params.installation_id!))
  const entry = CONNECTOR_CATALOG.find(({ type }) => type === params.connector_type)
  if (!entry || !connectors.some(({ type }) => type === entry.type))
    throw new Failure(404, 'connector.not_found')
  const method = entry.auth_methods?.find((each) => each.key === key && each.type === kind)
  if (!method) throw new Failure(400, 'connector.request_invalid')
  return method
}

/**
 * A bot has one connection per type on this path: a second request for the same type reuses the
 * first, with its `connection_id`. A new one is pushed into the bot's own list without a status,
 * which the caller sets.
 */
function connectionFor({ state, bot, params }: AnyCall): BotConnectorBinding {
  const type = params.connector_type
  const connections = connectionsOf(state, bot.id)
  const known = connections.find(({ connector_type }) => connector_type === type)
  if (known) return known
  const connection = { connection_id: randomUUID(), connector_type: type, alias: type, enabled: true }
  connections.push(connection)
  return connection
}

function askForConsent(call: AnyCall, connection: BotConnectorBinding) {
  const secret = randomUUID()
  connection.status = 'pending'
  // The map holds the connection itself, not its id, so the answer on the consent page changes the
  // very object whose id is returned here.
  consents(call.state).set(secret, connection)
  return {
    connection_id: connection.connection_id,
    authorization_url: `http://${call.header('host')}${CONSENT_PAGE}/${secret}`,
  }
}

const page = plainPages('Allow access')
const expired = () => page('<p>This request is not known, or has been answered.</p>', 404)

export default [
  dataPlane(
    get('/connectors/catalog', () => CONNECTOR_CATALOG),

    get('/bots/{bot_id}/connectors', ({ state, bot }) => ({ items: connectionsOf(state, bot.id) })),
    get('/bots/{bot_id}/connectors/{connection_id}', ownConnection),
    patch('/bots/{bot_id}/connectors/{connection_id}', MANAGE, (call) =>
      Object.assign(ownConnection(call), { enabled: call.body('enabled').enabled }),
    ),
    del('/bots/{bot_id}/connectors/{connection_id}', MANAGE, (call) =>
      removeConnection(call.state, call.bot.id, ownConnection(call)),
    ),
    post('/bots/{bot_id}/connectors/{connection_id}/reauth', MANAGE, (call) =>
      askForConsent(call, ownConnection(call)),
    ),

    post(`${APP_CONNECTOR}/oauth`, MANAGE, (call) => {
      // Called for its checks alone. It has to run before `connectionFor`, or a refused request
      // would leave a new connection behind.
      authMethodOf(call, call.body('auth_method').auth_method, 'oauth2')
      return askForConsent(call, connectionFor(call))
    }),

    // The key is checked and forgotten: there is no service to keep it for.
    post(`${APP_CONNECTOR}/api-key`, MANAGE, (call) => {
      const { auth_method, fields } = call.body('auth_method', 'fields')
      const { credential_fields = [] } = authMethodOf(call, auth_method, 'api_key')
      // An optional field may be missing or blank; a required one may not.
      if (credential_fields.some(({ key = '', required }) => required && !fields[key]))
        throw new Failure(400, 'connector.request_invalid')
      // The whole object is searched, names as well as values. A key such as `my-wrong-key` plays
      // the part of one that the service turns down, with an error code of its own.
      if (JSON.stringify(fields).includes('wrong')) throw new Failure(400, 'connector.request_rejected')
      // Reached after the last check, so a rejected key neither creates a connection nor changes
      // an existing one.
      return Object.assign(connectionFor(call), { status: 'active' })
    }),
  ),

  site(
    get(`${CONSENT_PAGE}/{secret}`, { open: true }, ({ state, params }) => {
      const connection = consents(state).get(params.secret)
      // An unknown secret leaves `connection` undefined, so no service is found, and the one test
      // below covers both cases. Showing the page doesn't use up the secret, so it can be
      // reloaded.
      const service = CONNECTOR_CATALOG.find(({ type }) => type === connection?.connector_type)
      if (!service) return expired()
      return page(`<h1>${service.name}</h1><p>Tavro asks for access to your account.</p>
        <form method="post"><button name="answer" value="allow">Allow</button> <button>Deny</button></form>`)
    }),
    post(`${CONSENT_PAGE}/{secret}`, { open: true }, async (call) => {
      // The Deny button has no name, so its form arrives without an `answer`. Whatever isn't
      // `allow` counts as a refusal.
      const isAllowed = (await call.form()).get('answer') === 'allow'
      const connection = consents(call.state).get(call.params.secret)
      if (!connection) return expired()
      // An answer is final: posting the form again finds no entry and gets the expired page, so a
      // later click can't turn a refusal into consent.
      consents(call.state).delete(call.params.secret)
      connection.status = isAllowed ? 'active' : 'authorization_failed'
      return page('<p>You can close this window.</p>')
    }),
  ),
]
