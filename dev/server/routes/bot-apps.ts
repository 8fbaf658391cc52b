/*
 * Answers the app list of a bot with no items.
 */
import { dataPlane, get } from '../core/route'

export default dataPlane(get('/bots/{bot_id}/apps', { needs: 'manage' }, () => ({ items: [] })))
