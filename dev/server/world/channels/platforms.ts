/** The messaging platforms on offer, and what each asks for. None of them is ever called. */
import type { ChannelConfigField, ChannelMeta } from '@tavro/sdk'

/**
 * Keyed by field name. The order of the keys matters, because `platform` numbers the fields by it.
 */
type Fields = Record<string, ChannelConfigField>

/**
 * Fields are required unless `more` says otherwise, which works because it is spread last. No
 * `type` is set for plain text.
 */
const text = (title: string, more: ChannelConfigField = {}) => ({ title, required: true, ...more })
/**
 * Built on `text`, so a secret is required by default too.
 */
const secret = (title: string, more: ChannelConfigField = {}) => text(title, { type: 'secret', ...more })
/**
 * Meant for the `more` argument, where it overrides the `required: true` that `text` sets.
 */
const optional = { required: false }

function platform(type: string, display_name: string, fields: Fields): ChannelMeta {
  // Writes each field's position into it, so moving a field within `PLATFORMS` changes its
  // `order`: for Slack, `botToken` gets 0 and `appToken` gets 1. An `order` given in the field
  // itself is overwritten. Keys that look like whole numbers would come first, wherever they are
  // written.
  const ordered = Object.entries(fields).map(([key, field], order) => [key, { ...field, order }])
  return { type, display_name, config_schema: { fields: Object.fromEntries(ordered) } }
}

/**
 * The web entry has no `config_schema` at all, so readers must check for it or for `configless`
 * first. Fields written as plain literals, such as `inboundMode`, carry no `required` flag, unlike
 * those made by `text` and `secret`.
 */
export const PLATFORMS: ChannelMeta[] = [
  { type: 'web', display_name: 'Web', configless: true },
  platform('discord', 'Discord', { botToken: secret('Bot Token') }),
  platform('feishu', 'Feishu', {
    appId: text('App ID'),
    appSecret: secret('App Secret'),
    inboundMode: { title: 'Inbound Mode', type: 'enum', enum: ['websocket', 'webhook'] },
    encryptKey: secret('Encrypt Key', optional),
    verificationToken: secret('Verification Token', optional),
  }),
  platform('line', 'LINE', {
    channelSecret: secret('Channel Secret'),
    channelAccessToken: secret('Channel Access Token'),
  }),
  platform('matrix', 'Matrix', {
    homeserverUrl: text('Homeserver URL', { example: 'https://matrix.northwind.test' }),
    accessToken: secret('Access Token'),
    autoJoin: { title: 'Join rooms when invited', type: 'bool', example: true },
    syncTimeout: { title: 'Sync timeout (seconds)', type: 'number', constraint: { min: 5, max: 120 } },
  }),
  platform('slack', 'Slack', {
    botToken: secret('Bot Token', { description: 'Posts and reads messages in the workspace.' }),
    appToken: secret('App Token', { description: 'Opens the socket on which events arrive.' }),
  }),
  platform('telegram', 'Telegram', {
    botToken: secret('Bot Token', { description: 'Issued when the bot account is registered.' }),
    apiBaseUrl: text('API Base URL', { ...optional, description: 'Only for a proxy of your own.' }),
    headers: { title: 'Request Headers', type: 'object' },
  }),
  platform('wechatoa', 'WeChat Official Account', {
    appId: text('App ID'),
    appSecret: secret('App Secret'),
    token: secret('Token'),
  }),
  { ...platform('weixin', 'WeChat', { token: secret('Token') }), owner_only: true },
]
