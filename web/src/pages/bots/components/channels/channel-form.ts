/** The order of the platforms, and the rules of a form that a platform's schema describes. */
import type { ChannelConfigField, ChannelMeta } from '@tavro/sdk'
import type { BotChannelItem } from '@/composables/api/useBotChannels'
import { trimPasted } from '@/utils/pasted-text'

export type Credentials = Record<string, unknown>
export type NamedField = ChannelConfigField & { key: string }

const platformOrder = ['telegram', 'discord', 'weixin', 'qq', 'feishu', 'slack', 'dingtalk', 'line']
/** Keys that some schemas list as credentials, although they are the state of a configuration. */
const STATE_KEYS = ['status', 'disabled']

function rankOf({ meta }: BotChannelItem): number {
  const rank = platformOrder.indexOf(meta.type)
  return rank < 0 ? platformOrder.length : rank
}

export const sortPlatforms = (items: readonly BotChannelItem[]) =>
  items.toSorted((a, b) => rankOf(a) - rankOf(b))

export function orderedFields(meta: ChannelMeta): NamedField[] {
  const placeOf = ({ order }: NamedField) => order ?? Number.MAX_SAFE_INTEGER
  return Object.entries(meta.config_schema?.fields ?? {})
    .filter(([key]) => !STATE_KEYS.includes(key))
    .map(([key, field]) => ({ ...field, key }))
    .toSorted(
      (a, b) =>
        Number(!a.required) - Number(!b.required) || placeOf(a) - placeOf(b) || a.key.localeCompare(b.key),
    )
}

export const storedCredentials = ({ meta, config }: BotChannelItem): Credentials =>
  Object.fromEntries(
    orderedFields(meta).map(({ key, type }) => [
      key,
      config?.credentials?.[key] ?? (type === 'bool' ? undefined : ''),
    ]),
  )

export const credentialsToSend = (credentials: Credentials): Credentials =>
  Object.fromEntries(
    Object.entries(credentials)
      .map(([key, value]) => [key, typeof value === 'string' ? trimPasted(value) : value])
      .filter(([, value]) => value !== undefined && value !== ''),
  )

const isFilled = (value: unknown) => Boolean(typeof value === 'string' ? value.trim() : value)

export const firstMissingField = (fields: readonly NamedField[], credentials: Credentials) =>
  fields.find(({ key, required }) => required && !isFilled(credentials[key]))

export function usesFeishuWebhook(platform: string, credentials: Credentials): boolean {
  const mode = String(credentials.inboundMode ?? credentials.inbound_mode ?? '')
  return platform === 'feishu' && mode.trim().toLowerCase() === 'webhook'
}

export const hasFeishuWebhookSecret = (credentials: Credentials) =>
  isFilled(credentials.encryptKey ?? credentials.encrypt_key) ||
  isFilled(credentials.verificationToken ?? credentials.verification_token)

/** Empty until both the base and the configuration's id are known. */
export const buildWebhookCallbackUrl = (base: string, platform: string, configId: string) =>
  base &&
  configId &&
  `${base}/channels/${encodeURIComponent(platform)}/webhook/${encodeURIComponent(configId)}`
