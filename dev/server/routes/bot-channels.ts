import { dataPlane, get } from '../core/route'
import { botIds } from '../world/bots'

const CONFIGS = [
  { id: 'channel-atlas-discord', channel_type: 'discord', disabled: true },
  { id: 'channel-atlas-slack', channel_type: 'slack', disabled: false },
]

export default dataPlane(
  get('/channels', () => [
    { type: 'web', display_name: 'Web', configless: true },
    { type: 'discord', display_name: 'Discord' },
    { type: 'slack', display_name: 'Slack' },
    { type: 'telegram', display_name: 'Telegram' },
  ]),
  get('/bots/{id}/channels', { needs: 'manage' }, ({ bot }) => ({
    items: bot.id === botIds.atlas ? CONFIGS : [],
  })),
)
