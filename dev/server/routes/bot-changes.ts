/*
 * Changes and deletes bots. An update checks the name and time zone before it writes to the stored
 * bot, so a refused change leaves no half-written one. Deleting a bot takes its chats along.
 */
import { invalidField } from '../core/failure'
import { dataPlane, del, put } from '../core/route'
import { checkBotName } from '../world/bot-names'
import { botRecord, bots } from '../world/bots'
import { chats } from '../world/chats'

/**
 * The formatted date is thrown away: toLocaleString raises a RangeError for a time zone it doesn't
 * know, and that is the test.
 */
function checkTimezone(timeZone: string) {
  try {
    new Date().toLocaleString('en', { timeZone })
  } catch {
    throw invalidField('timezone')
  }
}

export default dataPlane(
  /** Changes only the fields that are there. */
  put('/bots/{id}', { needs: 'manage' }, (call) => {
    const { state, team, bot } = call
    const change = call.body()
    if (change.name !== undefined) checkBotName(state, team, change.name, bot.id)
    if (change.timezone) checkTimezone(change.timezone)
    bot.name = change.name ?? bot.name
    bot.timezone = change.timezone ?? bot.timezone
    bot.displayName = change.display_name ?? bot.displayName
    bot.avatarUrl = change.avatar_url ?? bot.avatarUrl
    bot.updatedAt = new Date().toISOString()
    return botRecord(bot, call.user)
  }),

  del('/bots/{id}', { needs: 'manage' }, ({ state, bot }) => {
    bots(state).delete(bot.id)
    // A Map may lose entries while it is being looped over; the loop still visits the remaining
    // ones.
    for (const [id, { record }] of chats(state)) if (record.bot_id === bot.id) chats(state).delete(id)
  }),
)
