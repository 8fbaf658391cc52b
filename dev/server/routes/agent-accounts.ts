/** How a direct agent gets a key or an account. No agent here calls a vendor, so a key is not kept. */
import { randomUUID } from 'node:crypto'
import type { Call } from '../core/call'
import { newUserCode } from '../core/codes'
import { Failure } from '../core/failure'
import { plainPages } from '../core/reply'
import { dataPlane, del, get, post, put, site } from '../core/route'
import { liveSlice, type State } from '../core/state'
import { agentOf, API_KEY_KINDS, usableAgent } from '../world/agents'
import { requireRunningWorkspace, toolCopies } from '../world/apps/tools'

const AGENT = '/bots/{bot_id}/agents/{id}'
const VENDOR_PAGE = '/stand-in/agent-sign-in'
/**
 * Added to the current time when a sign-in starts. Lookups compare against the result, so an
 * expired entry can stay in the map and still counts as absent.
 */
const CODE_LIFE_MS = 15 * 60_000
const MANAGE = { needs: 'manage' } as const

interface Login {
  id: string
  code: string
  /** The vendor's page shows the code, instead of asking for it. */
  isPasted: boolean
  expiresAt: number
  /**
   * Unset until the form on the vendor's page is posted, which `poll` reports as pending. Pasted
   * sign-ins go without it, as that form skips them.
   */
  answer?: 'allow' | 'deny'
}

type AgentCall = Pick<Call, 'state' | 'bot'> & { params: { id: string } }

/** Sign-ins, keyed by agent id: a new one replaces the agent's open one. */
const logins = liveSlice(() => new Map<string, Login>())

/**
 * Looks across the sign-ins of all agents, because the vendor's page has no agent id to go by.
 * Expired ones are filtered out here, not removed.
 */
const openLogins = (state: State) =>
  [...logins(state).values()].filter(({ expiresAt }) => expiresAt > Date.now())

/**
 * The login id has to match as well as the agent. After a second `authorize` for the same agent, a
 * client that still polls with the first id gets undefined here, not the answer meant for the
 * newer sign-in.
 */
function loginOf({ state, params }: AgentCall, loginId: string): Login | undefined {
  const login = logins(state).get(params.id)
  return login?.id === loginId && login.expiresAt > Date.now() ? login : undefined
}

/** Only the agent's own process knows its account, so its tool has to be able to run. */
function runningAgent({ state, bot, params }: AgentCall) {
  const agent = usableAgent(state, bot.id, params.id)
  const { runtime, metadata } = agent.record
  // Signing in is for runtimes listed in `API_KEY_KINDS` whose agent is not set to use a key. An
  // agent with `auth` set to `api_key` goes through the credential route instead, which demands
  // the opposite.
  if (!API_KEY_KINDS.has(runtime) || metadata.auth === 'api_key')
    throw new Failure(409, 'agent_credential.incompatible')
  requireRunningWorkspace(state, bot)
  // The runtime's name doubles as the id of its tool, so an agent of runtime `codex` needs an
  // installed copy of the tool `codex`.
  if (!toolCopies(state, bot.id).get(runtime)?.installed_version)
    throw new Failure(409, 'agent_dependency_missing', { dep_id: runtime })
  return agent
}

const page = plainPages('Sign in an agent')

const FORM = `<form method="post"><label>One-time code <input name="code" autofocus></label>
  <button name="answer" value="allow">Allow</button> <button name="answer" value="deny">Deny</button></form>`

export default [
  dataPlane(
    put(`${AGENT}/credential`, MANAGE, (call) => {
      const { record } = agentOf(call.state, call.bot.id, call.params.id)
      const { auth_kind, secret } = call.body('auth_kind', 'secret')
      // A key of nothing but spaces counts as missing. This test comes first, so a blank key gives
      // 400 even where the agent could not use a key at all.
      if (!secret.api_key?.trim()) throw new Failure(400, 'agent_credential.request_invalid')
      if (API_KEY_KINDS.get(record.runtime) !== auth_kind || record.metadata.auth !== 'api_key')
        throw new Failure(409, 'agent_credential.incompatible')
      // A new id on each call marks the key as replaced, although nothing of the key itself is
      // stored.
      record.agent_credential_id = `credential-${randomUUID()}`
      return { id: record.agent_credential_id, auth_kind }
    }),

    del(`${AGENT}/credential`, MANAGE, ({ state, bot, params }) => {
      const agent = agentOf(state, bot.id, params.id)
      // One route undoes both ways in, the key's id and the signed-in account. It skips the checks
      // of `runningAgent`, so a stopped workspace is not refused by them.
      delete agent.record.agent_credential_id
      delete agent.accountEmail
    }),

    get(`${AGENT}/account`, MANAGE, (call) => {
      const { accountEmail } = runningAgent(call)
      return { signed_in: !!accountEmail, email: accountEmail }
    }),

    post(`${AGENT}/login/device/authorize`, MANAGE, (call) => {
      // Decides which way the code travels. For `claude-code` the vendor's page shows it and the
      // user brings it to the `code` route; for other runtimes the reply carries it, the user
      // types it into the page, and the client polls.
      const isPasted = runningAgent(call).record.runtime === 'claude-code'
      const code = newUserCode()
      const id = randomUUID()
      logins(call.state).set(call.params.id, { id, code, isPasted, expiresAt: Date.now() + CODE_LIFE_MS })
      // Built from the request's own host, so the link leads back to the server under the name the
      // client reached it by.
      const address = `http://${call.header('host')}${VENDOR_PAGE}`
      return isPasted
        ? { login_id: id, verification_url: `${address}?login=${id}`, code_required: true }
        : { login_id: id, verification_url: address, user_code: code }
    }),

    post(`${AGENT}/login/device/poll`, MANAGE, (call) => {
      const agent = runningAgent(call)
      const login = loginOf(call, call.body('login_id').login_id)
      if (!login) return { status: 'unknown', code: 'agent_authorization.expired' }
      if (!login.answer) return { status: 'pending' }
      // An answer is handed out once. A further poll with the same login id finds nothing and gets
      // `unknown`.
      logins(call.state).delete(call.params.id)
      if (login.answer === 'deny') return { status: 'error' }
      agent.accountEmail = call.user.email
      return { status: 'success' }
    }),

    post(`${AGENT}/login/device/code`, MANAGE, (call) => {
      const agent = runningAgent(call)
      const { login_id, code } = call.body('login_id', 'code')
      const login = loginOf(call, login_id)
      if (!login?.isPasted) throw new Failure(404, 'agent_authorization.expired')
      // Removed before the comparison, so a sign-in allows one attempt: after a wrong code the
      // client has to call `authorize` again.
      logins(call.state).delete(call.params.id)
      if (code !== login.code) throw new Failure(400, 'agent_authorization.code_invalid')
      agent.accountEmail = call.user.email
    }),

    post(`${AGENT}/login/device/cancel`, MANAGE, (call) => {
      const { id } = agentOf(call.state, call.bot.id, call.params.id).record
      // The id is checked first, so a late cancel of an older sign-in leaves a newer one in place.
      // An unknown or expired id is passed over without an error.
      if (loginOf(call, call.body('login_id').login_id)) logins(call.state).delete(id)
    }),
  ),

  // The vendor's page.
  site(
    get(VENDOR_PAGE, { open: true }, ({ state, query }) => {
      if (!query.has('login')) return page(FORM)
      const login = openLogins(state).find(({ id, isPasted }) => isPasted && id === query.get('login'))
      if (!login) return page('<p>This sign-in is not known, or has expired.</p>', 404)
      return page(`<p>Paste this code into Tavro:</p><code>${login.code}</code>`)
    }),
    post(VENDOR_PAGE, { open: true }, async (call) => {
      const form = await call.form()
      // Spaces around the code and lower case are forgiven: ` abcd ` is looked up as `ABCD`.
      const entered = String(form.get('code')).trim().toUpperCase()
      const login = openLogins(call.state).find(
        ({ code, isPasted, answer }) => code === entered && !isPasted && !answer,
      )
      if (!login) return page(`<p>This code is not known, or has expired.</p>${FORM}`, 400)
      // This is the same object that `poll` reads from the map, so setting the answer here is what
      // ends the waiting. Once set, the search above no longer finds the code.
      login.answer = form.get('answer') === 'deny' ? 'deny' : 'allow'
      return page(`<p>${login.answer === 'deny' ? 'Denied' : 'Signed in'}. You can close this window.</p>`)
    }),
  ),
]
