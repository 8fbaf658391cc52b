/** OAuth for MCP servers, with a page that stands for the server's own. */
import { randomUUID } from 'node:crypto'
import { Failure, invalidField } from '../../core/failure'
import { plainPages, redirect } from '../../core/reply'
import { dataPlane, del, get, post, site } from '../../core/route'
import { liveSlice, type State } from '../../core/state'
import { asksForSignIn, endpointHas, mcpServerOf, mcpServers, type StoredMcpServer } from '../../world/mcp'

const MANAGE = { needs: 'manage' } as const

/** Open sign-ins, keyed by their OAuth state, which is secret. The code exists once the user has allowed access. */
const requests = liveSlice(
  () => new Map<string, { server: StoredMcpServer; callback: string; code?: string }>(),
)

const page = plainPages('MCP sign-in')
const unknownRequest = () => page('<p>This sign-in is over, or never began.</p>', 404)
const registersClients = (server: StoredMcpServer) => !endpointHas(server, 'manual')

/** Exchanges a code for a token. A code works once. */
function exchange(state: State, oauthState: string, code: string): boolean {
  const request = requests(state).get(oauthState)
  if (!request?.code || request.code !== code) return false
  requests(state).delete(oauthState)
  request.server.token = { expired: false }
  return true
}

function checkedCallback(address: string): string {
  const isLocal = URL.canParse(address) && /^(localhost|127\.0\.0\.1)$/.test(new URL(address).hostname)
  if (!isLocal) throw invalidField('callback_url')
  return address
}

export default [
  dataPlane(
    get('/bots/{bot_id}/mcp/{id}/oauth/status', MANAGE, ({ state, bot, params }) => {
      const { token } = mcpServerOf(state, bot, params.id)
      return { has_token: !!token, expired: !!token?.expired }
    }),

    post('/bots/{bot_id}/mcp/{id}/oauth/discover', MANAGE, ({ state, bot, params }) => {
      const server = mcpServerOf(state, bot, params.id)
      if (!asksForSignIn(server)) throw new Failure(400, 'mcp.oauth_discovery_failed')
      server.isDiscovered = true
      return registersClients(server) ? { registration_endpoint: `${server.input.url}/register` } : {}
    }),

    post('/bots/{bot_id}/mcp/{id}/oauth/authorize', MANAGE, (call) => {
      const server = mcpServerOf(call.state, call.bot, call.params.id)
      const { callback_url, client_id } = call.body('callback_url')
      if (!server.isDiscovered) throw new Failure(400, 'mcp.oauth_not_discovered')
      if (!client_id && !registersClients(server)) throw new Failure(400, 'mcp.oauth_client_id_required')
      const id = randomUUID()
      requests(call.state).set(id, { server, callback: checkedCallback(callback_url) })
      return { authorization_url: `http://${call.header('host')}/mcp-sign-in/${id}` }
    }),

    del('/bots/{bot_id}/mcp/{id}/oauth/token', MANAGE, ({ state, bot, params }) => {
      mcpServerOf(state, bot, params.id).token = undefined
    }),

    /** The OAuth state names the connection; the path's `id` is ignored. */
    post('/bots/{bot_id}/mcp/{id}/oauth/exchange', { open: true }, (call) => {
      const { state, code } = call.body('state', 'code')
      if (!exchange(call.state, state, code)) throw new Failure(400, 'mcp.oauth_token_exchange_failed')
    }),

    /** A browser with a session goes on to the client's page, which tells its opener. The desktop's browser has none. */
    get('/oauth/mcp/callback', { open: true }, ({ state, userId, query }) => {
      if (userId) return redirect(`/oauth/mcp/callback?${query}`)
      const isDone = exchange(state, query.get('state') ?? '', query.get('code') ?? '')
      return page(`<p>${isDone ? 'Signed in' : 'Not signed in'}. You can close this window.</p>`)
    }),
  ),

  site(
    get('/mcp-sign-in/{id}', ({ state, params }) =>
      requests(state).has(params.id)
        ? page(`<p>This page stands for the MCP server. May the bot use it?</p>
<form method="post"><button name="answer" value="allow">Allow</button> <button>Deny</button></form>`)
        : unknownRequest(),
    ),

    post('/mcp-sign-in/{id}', ({ state, params, raw }) => {
      const request = requests(state).get(params.id)
      if (!request) return unknownRequest()
      const isAllowed = new URLSearchParams(raw.toString()).get('answer') === 'allow'
      request.code = isAllowed ? randomUUID() : undefined
      const result = request.code ? `code=${request.code}` : 'error=access_denied'
      return redirect(`${request.callback}?state=${params.id}&${result}`)
    }),
  ),
]

export const commands = {
  'expire-mcp-tokens'(_args: unknown, state: State) {
    for (const { token } of [...mcpServers(state).values()].flat()) if (token) token.expired = true
  },
}
