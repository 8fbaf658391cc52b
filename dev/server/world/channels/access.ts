/** Who may talk to a bot on its platforms, and the people and groups that have been seen there. */
import { randomUUID } from 'node:crypto'
import type { AclEffect, AclRuleInput, ChannelIdentityCandidate, ObservedConversation } from '@tavro/sdk'
import { slice, type State } from '../../core/state'
import { people } from '../accounts'
import { type Bot, botIds } from '../bots'

export type StoredRule = AclRuleInput & { id: string }

export interface ChannelAccess {
  defaultEffect: AclEffect
  rules: StoredRule[]
  /**
   * Whether an identity may manage this bot, keyed by identity id. It overrides the permissions of the linked member.
   */
  overrides: Map<string, boolean>
}

/** `userId` is the team member whom the identity is linked to at first. */
export const IDENTITIES: (ChannelIdentityCandidate & { id: string; userId?: string })[] = [
  {
    id: 'slack-elena',
    display_name: 'Elena',
    channel_subject_id: 'U04ELENA',
    channel: 'slack',
    userId: people.elena,
  },
  {
    id: 'slack-tomas',
    display_name: 'Tomás',
    channel_subject_id: 'U04TOMAS',
    channel: 'slack',
    userId: people.tomas,
  },
  { id: 'slack-ruth', display_name: 'Ruth Okafor', channel_subject_id: 'U07RUTH', channel: 'slack' },
  { id: 'telegram-piet', display_name: 'Piet de Vries', channel_subject_id: '5120448', channel: 'telegram' },
  {
    id: 'telegram-deals',
    display_name: 'Best Freight Deals',
    channel_subject_id: '7731902',
    channel: 'telegram',
  },
  { id: 'discord-lena', display_name: 'lena.k', channel_subject_id: '88120457', channel: 'discord' },
]

/** The current links, keyed by identity id. Members make and end their own on the account page. */
export const linkedIdentities = slice(
  'linked-identities',
  () => new Map(IDENTITIES.filter(({ userId }) => userId).map((identity) => [identity.id, identity])),
)

export const CONVERSATIONS: ObservedConversation[] = [
  { channel: 'slack', conversation_type: 'group', conversation_id: 'C01OPS', conversation_name: '#port-ops' },
  { channel: 'slack', conversation_type: 'group', conversation_id: 'C02REL', conversation_name: '#releases' },
  {
    channel: 'slack',
    conversation_type: 'private',
    conversation_id: 'D03RUTH',
    conversation_name: 'Ruth Okafor',
  },
  {
    channel: 'telegram',
    conversation_type: 'group',
    conversation_id: '-100482',
    conversation_name: 'Night shift',
  },
]

/** The kinds of conversation that each preset opens; all else is denied, unless the preset is "allow_all". */
export const ACL_PRESETS = new Map([
  ['allow_all', []],
  ['private_only', ['private']],
  ['group_only', ['group']],
  ['group_and_thread_only', ['group', 'thread']],
  ['deny_all', []],
])

const allow = (conditions: Partial<AclRuleInput>): StoredRule => ({
  id: randomUUID(),
  enabled: true,
  effect: 'allow',
  ...conditions,
})

const access = slice('channel-access', () => {
  const rules = [
    allow({ channel_identity_id: 'slack-elena' }),
    allow({ channel_identity_id: 'slack-ruth', description: 'Customs broker, until the audit ends' }),
    allow({
      subject_channel_type: 'slack',
      source_scope: { conversation_type: 'group', conversation_id: 'C01OPS' },
    }),
    allow({
      subject_channel_type: 'discord',
      source_scope: { conversation_type: 'thread' },
      description: 'Support threads',
    }),
  ]
  return new Map<string, ChannelAccess>([
    [botIds.atlas, { defaultEffect: 'deny', rules, overrides: new Map() }],
  ])
})

export function applyAclPreset(state: State, bot: Bot, preset: string): ChannelAccess {
  const kinds = ACL_PRESETS.get(preset) ?? []
  const fresh: ChannelAccess = {
    defaultEffect: preset === 'allow_all' ? 'allow' : 'deny',
    rules: kinds.map((conversation_type) => allow({ source_scope: { conversation_type } })),
    overrides: new Map(),
  }
  access(state).set(bot.id, fresh)
  return fresh
}

export const accessOf = (state: State, bot: Bot): ChannelAccess =>
  access(state).get(bot.id) ?? applyAclPreset(state, bot, 'allow_all')
