/*
 * Serves the bots of a team and single bots, as records made for the user who asks, and lets a
 * command change a bot in place.
 */
import { Failure } from '../core/failure'
import { dataPlane, get } from '../core/route'
import type { State } from '../core/state'
import { type Bot, botRecord, bots, botsFor } from '../world/bots'

export default dataPlane(
  get('/bots', ({ state, user, team }) => ({
    items: botsFor(state, team.id, user).map((bot) => botRecord(bot, user)),
  })),
  get('/bots/{id}', ({ bot, user }) => botRecord(bot, user)),
)

export const commands = {
  /** Changes a bot: `{"bot": "juno", "status": "creating"}`. */
  bot: ({ bot: name, ...changes }: { bot: string } & Partial<Bot>, state: State) =>
    Object.assign(namedBot(state, name), changes),
}

/**
 * Searches the bots of all teams by name or id and returns the first match, so a name used in two
 * teams is better given as an id.
 */
function namedBot(state: State, name: string): Bot {
  const found = [...bots(state).values()].find((bot) => bot.name === name || bot.id === name)
  if (!found) throw new Failure(404, 'bot.not_found')
  return found
}
