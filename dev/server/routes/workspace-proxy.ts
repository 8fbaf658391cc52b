/** The proxy is only remembered: nothing goes through it. */
import type { WorkspaceEgressProxy, WorkspaceEgressProxyChange } from '@tavro/sdk'
import { Failure } from '../core/failure'
import { dataPlane, del, get, put } from '../core/route'
import { slice, type State } from '../core/state'
import type { Bot } from '../world/bots'
import { containerOf } from '../world/containers'
import { capabilities } from './ping'

const APPLY_MS = 1500
/**
 * Needs a host and a port without spaces, and refuses the local and private beginnings listed. The
 * group captures the port: "proxy:8080" gives 8080, and "proxy" alone doesn't match.
 */
const PUBLIC_ADDRESS = /^(?!localhost:|127\.|10\.|192\.168\.)\S+:(\d{1,5})$/

/**
 * The password is left out, so it can be neither stored nor returned. The put route only looks at
 * whether one was sent.
 */
type Proxy = Omit<WorkspaceEgressProxyChange, 'password'> & { savedAt: number }
const proxies = slice('workspace-proxies', () => new Map<string, Proxy>())

function cloudContainerOf(state: State, bot: Bot) {
  if (!capabilities(state).cloud_runtime) throw new Failure(400, 'workspace_egress_proxy.unsupported')
  return containerOf(state, bot)
}

/** A host with "down" in its name cannot be reached. */
function proxyRecord(state: State, bot: Bot): WorkspaceEgressProxy {
  const { running } = cloudContainerOf(state, bot)
  const proxy = proxies(state).get(bot.id)
  if (!proxy) return { configured: false }
  // savedAt is taken out here because it serves the timing below and isn't part of the answer.
  const { savedAt, ...setting } = proxy
  const record = { ...setting, configured: true }
  // A stopped container comes first: its proxy waits for the next start, however long ago it was
  // saved.
  if (!running) return { ...record, state: 'next_start' }
  // The clock alone decides this, without a timer: 1500 ms after saving, the next read says
  // applied.
  if (Date.now() < savedAt + APPLY_MS) return { ...record, state: 'applying' }
  return { ...record, state: 'applied', fault: setting.address.includes('down') ? 'unreachable' : undefined }
}

export default dataPlane(
  get('/bots/{bot_id}/container/egress-proxy', { needs: 'manage' }, ({ state, bot }) =>
    proxyRecord(state, bot),
  ),

  put('/bots/{bot_id}/container/egress-proxy', { needs: 'manage' }, (call) => {
    const { state, bot } = call
    if (cloudContainerOf(state, bot).removal) throw new Failure(409, 'workspace_egress_proxy.conflict')
    const { address, username, password, tls, tls_server_name } = call.body('address')
    // An address that doesn't match gives NaN. Comparisons with NaN are false, so the negated
    // range check below refuses it along with 0 and 65536.
    const port = Number(PUBLIC_ADDRESS.exec(address)?.[1])
    if (!(port >= 1 && port <= 65_535) || Boolean(username) !== Boolean(password)) {
      throw new Failure(400, 'workspace_egress_proxy.invalid')
    }
    // Replaces the whole setting and restarts the applying period, even if nothing else changed.
    proxies(state).set(bot.id, { address, username, tls, tls_server_name, savedAt: Date.now() })
    return proxyRecord(state, bot)
  }),

  del('/bots/{bot_id}/container/egress-proxy', { needs: 'manage' }, ({ state, bot }) => {
    proxies(state).delete(bot.id)
    return proxyRecord(state, bot)
  }),
)
