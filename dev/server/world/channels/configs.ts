/*
 * Keeps a list of channel configurations for each bot, with one entry per platform as long as
 * entries are added through `saveChannel`. That function takes the live list from `channelsOf` and
 * changes it there, so it needs no step to write the list back.
 */
import { randomUUID } from 'node:crypto'
import type { ChannelConfig } from '@tavro/sdk'
import { slice, type State } from '../../core/state'
import { type Bot, botIds } from '../bots'

export type StoredChannel = Required<ChannelConfig>

const configs = slice(
  'channel-configs',
  () =>
    new Map<string, StoredChannel[]>([
      [
        botIds.atlas,
        [
          {
            id: 'channel-atlas-discord',
            channel_type: 'discord',
            credentials: { botToken: 'made-up-discord-token' },
            disabled: true,
          },
          {
            id: 'channel-atlas-slack',
            channel_type: 'slack',
            credentials: { botToken: 'made-up-slack-token', appToken: 'made-up-app-token' },
            disabled: false,
          },
        ],
      ],
    ]),
)

/** The stored list itself: change it in place. */
export function channelsOf(state: State, bot: Bot): StoredChannel[] {
  const list = configs(state).get(bot.id) ?? []
  // Stores the list even when it has just been made. Without this, a `push` by the caller would go
  // into an array that the state doesn't hold.
  configs(state).set(bot.id, list)
  return list
}

/** A platform keeps its id over a save, because webhook addresses contain it. */
export function saveChannel(state: State, bot: Bot, config: Omit<StoredChannel, 'id'>): StoredChannel {
  const list = channelsOf(state, bot)
  const known = list.find(({ channel_type }) => channel_type === config.channel_type)
  // `id` comes last, so one carried along in `config` can't replace the stored id. Credentials are
  // replaced as a whole: a token missing from the new object is gone.
  if (known) return Object.assign(known, config, { id: known.id })
  const added = { ...config, id: randomUUID() }
  list.push(added)
  return added
}
