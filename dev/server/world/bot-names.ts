import { Failure } from '../core/failure'
import type { State } from '../core/state'
import { botOf } from './bots'
import type { Team } from './teams'

const BOT_NAME = /^[a-z0-9][a-z0-9-]{0,61}[a-z0-9]$/
/** Names that stand in a bot's place in addresses, such as `/bots/backup`. */
const RESERVED_NAMES = ['new', 'backup', 'name-availability', 'user-access']

/** Why a bot cannot have that name. Its present name is free to the bot with `ownId`. */
export function nameObstacle(state: State, team: Team, name: string, ownId?: string | null) {
  if (!BOT_NAME.test(name)) return 'invalid'
  if (RESERVED_NAMES.includes(name)) return 'reserved'
  const holder = botOf(state, team.id, name)
  return holder && holder.id !== ownId ? 'taken' : undefined
}

export function checkBotName(state: State, team: Team, name: string, ownId?: string) {
  const obstacle = nameObstacle(state, team, name, ownId)
  if (obstacle === 'taken') throw new Failure(409, 'bot.name_taken')
  if (obstacle) throw new Failure(400, 'bot.name_invalid')
}

export function freeName(state: State, team: Team, displayName: string): string {
  const slug = (displayName.toLowerCase().match(/[a-z0-9]{1,16}/g) ?? []).slice(0, 3).join('-')
  const base = BOT_NAME.test(slug) ? slug : 'bot'
  let name = base
  for (let number = 2; nameObstacle(state, team, name); number++) name = `${base}-${number}`
  return name
}
