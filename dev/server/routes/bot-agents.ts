import { dataPlane, get } from '../core/route'

/** Nobody has connected an external agent yet. */
export default dataPlane(
  get('/bots/{bot_id}/agents', () => ({ items: [] })),
  get('/acp/profiles', () => ({ items: [] })),
)
