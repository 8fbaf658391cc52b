import { dataPlane, get } from '../core/route'
import { botRecord, botsFor } from '../world/bots'

export default dataPlane(
  get('/bots', ({ state, user, team }) => ({
    items: botsFor(state, team.id, user).map((bot) => botRecord(bot, user)),
  })),
  get('/bots/{id}', ({ bot, user }) => botRecord(bot, user)),
)
