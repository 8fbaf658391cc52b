import { dataPlane, put } from '../core/route'
import { botRecord } from '../world/bots'

export default dataPlane(
  put('/bots/{id}', { needs: 'manage' }, (call) => {
    const { bot } = call
    const change = call.body()
    bot.displayName = change.display_name ?? bot.displayName
    bot.avatarUrl = change.avatar_url ?? bot.avatarUrl
    bot.updatedAt = new Date().toISOString()
    return botRecord(bot, call.user)
  }),
)
