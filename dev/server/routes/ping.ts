import { dataPlane, get, site } from '../core/route'
import { liveSlice, type State } from '../core/state'

export const capabilities = liveSlice(() => ({
  status: 'ok',
  version: '2.14.0',
  commit_hash: '5f0c1d9e7ab34c61',
  snapshot_supported: true,
  cloud_runtime: process.env.TAVRO_DEV_CLOUD_RUNTIME === '1',
  connectors: true,
  managed_title_model: false,
  default_chat_model: 'swift',
  default_chat_effort: 'medium',
}))

export default [
  // The shell asks whether there is a server at all, the page what it can do.
  site(get('/api/ping', { open: true }, () => ({ status: 'ok' }))),
  dataPlane(get('/ping', { open: true }, ({ state }) => capabilities(state))),
]

export const commands = {
  /** Changes what the server says it can do, for example `{"cloud_runtime": true}`. */
  capabilities: (args: Partial<ReturnType<typeof capabilities>>, state: State) =>
    Object.assign(capabilities(state), args),
}
