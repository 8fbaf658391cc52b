/** The rules for who may talk to a bot on its platforms, and who may manage it from there. */
import { randomUUID } from 'node:crypto'
import type { AclRule, AclRuleInput, ChannelManagerEntry } from '@tavro/sdk'
import type { Call } from '../core/call'
import { Failure, invalidField } from '../core/failure'
import { limitOf } from '../core/paging'
import { dataPlane, del, get, post, put } from '../core/route'
import type { State } from '../core/state'
import { users } from '../world/accounts'
import { type Bot, permissionsOn } from '../world/bots'
import {
  accessOf,
  CONVERSATIONS,
  IDENTITIES,
  linkedIdentities,
  type StoredRule,
} from '../world/channels/access'

/**
 * With "as const" the value keeps the literal type 'manage' and isn't widened to string.
 */
const MANAGE = { needs: 'manage' } as const
const isEffect = (value: string) => value === 'allow' || value === 'deny'
const findIdentity = (id?: string) => IDENTITIES.find((identity) => identity.id === id)

/**
 * Looks the names up at the time of the answer. An unknown or missing id is passed through with
 * the other fields undefined, so a rule that names no identity still gets a valid record.
 */
function identityFields(id?: string) {
  const identity = findIdentity(id)
  return {
    channel_identity_id: id,
    channel_identity_display_name: identity?.display_name,
    channel_subject_id: identity?.channel_subject_id,
    channel_type: identity?.channel,
  }
}

/**
 * Adds to a stored rule what the client shows but the store doesn't hold. The conversation's name
 * is undefined if the rule has no scope or names a conversation that isn't in the list.
 */
function ruleRecord(rule: StoredRule): AclRule {
  const seen = CONVERSATIONS.find(
    ({ conversation_id }) => conversation_id === rule.source_scope?.conversation_id,
  )
  return {
    ...rule,
    ...identityFields(rule.channel_identity_id),
    action: 'chat.trigger',
    source_conversation_name: seen?.conversation_name,
  }
}

/**
 * Builds the rule from the listed fields alone, so anything else in the body is not stored. It
 * throws before the caller touches the list, so a refused rule leaves the existing ones as they
 * were.
 */
function checkedRule(id: string, body: AclRuleInput): StoredRule {
  const { enabled, effect, channel_identity_id, subject_channel_type, source_scope, description } = body
  if (!isEffect(effect)) throw invalidField('effect')
  // A rule may leave out the identity, but one that it names has to exist.
  if (channel_identity_id && !findIdentity(channel_identity_id)) throw invalidField('channel_identity_id')
  // A thread is only known within its conversation, so a thread_id alone is refused.
  if (source_scope?.thread_id && !source_scope.conversation_id)
    throw new Failure(400, 'request.field_required', { field: 'conversation_id' })
  return { id, enabled, effect, channel_identity_id, subject_channel_type, source_scope, description }
}

/**
 * Hands back the bot's own list with the position, because the callers replace or remove the rule
 * in place.
 */
function findRule({ state, bot, params }: Pick<Call, 'state' | 'bot' | 'params'>) {
  const { rules } = accessOf(state, bot)
  const index = rules.findIndex(({ id }) => id === params.rule_id)
  // Without this check an index of -1 would reach splice, which would then remove the last rule.
  if (index < 0) throw new Failure(404, 'http.not_found')
  return { rules, index }
}

/** The identities that are linked to a member of this bot, or have an override on it. */
function managers(state: State, bot: Bot): ChannelManagerEntry[] {
  const { overrides } = accessOf(state, bot)
  return IDENTITIES.map(({ id }) => {
    // An identity that leads to no member has no permissions, so it is neither bound nor inherits
    // anything and is listed only if it has an override.
    const member = users(state).get(linkedIdentities(state).get(id)?.userId ?? '')
    const permissions = member ? permissionsOn(bot, member) : []
    const inherited = permissions.includes('manage')
    // The override is read with ?? so that a stored false counts: a member with 'manage' and an
    // override of false gives manage false, inherited true. A member with only 'chat' and no
    // override is bound, but manage is false.
    return {
      ...identityFields(id),
      manage: overrides.get(id) ?? inherited,
      inherited,
      has_override: overrides.has(id),
      bound: permissions.length > 0,
    }
  }).filter((entry) => entry.bound || entry.has_override)
}

export default dataPlane(
  get('/bots/{bot_id}/acl/default-effect', MANAGE, ({ state, bot }) => ({
    default_effect: accessOf(state, bot).defaultEffect,
  })),
  put('/bots/{bot_id}/acl/default-effect', MANAGE, (call) => {
    const { default_effect } = call.body('default_effect')
    // Checked before the assignment, so a bad value leaves the old default in force.
    if (!isEffect(default_effect)) throw invalidField('default_effect')
    accessOf(call.state, call.bot).defaultEffect = default_effect
  }),

  get('/bots/{bot_id}/acl/rules', MANAGE, ({ state, bot }) => ({
    items: accessOf(state, bot).rules.map(ruleRecord),
  })),
  post('/bots/{bot_id}/acl/rules', MANAGE, (call) => {
    const rule = checkedRule(randomUUID(), call.body('enabled', 'effect'))
    accessOf(call.state, call.bot).rules.push(rule)
    return ruleRecord(rule)
  }),
  /** Replaces the whole rule: a field that is left out is gone. */
  put('/bots/{bot_id}/acl/rules/{rule_id}', MANAGE, (call) => {
    // The rule is looked up before the body is read, so an unknown id is a 404 whatever was sent.
    const { rules, index } = findRule(call)
    // The id comes from the path, so a body can't change it. The new rule takes the old one's
    // index, which keeps the order of the list.
    const rule = checkedRule(call.params.rule_id, call.body('enabled', 'effect'))
    rules[index] = rule
    return ruleRecord(rule)
  }),
  del('/bots/{bot_id}/acl/rules/{rule_id}', MANAGE, (call) => {
    const { rules, index } = findRule(call)
    rules.splice(index, 1)
  }),

  get('/bots/{bot_id}/acl/channel-identities', MANAGE, ({ query }) => ({
    items: IDENTITIES.slice(0, limitOf(query, 50)).map(({ userId: _link, ...shown }) => shown),
  })),
  get('/bots/{bot_id}/acl/channel-types/{channel_type}/conversations', MANAGE, ({ params }) => ({
    items: CONVERSATIONS.filter(({ channel }) => channel === params.channel_type),
  })),

  get('/bots/{bot_id}/channel-managers', MANAGE, ({ state, bot }) => ({ items: managers(state, bot) })),
  post('/bots/{bot_id}/channel-managers', MANAGE, (call) => {
    const { channel_identity_id, granted } = call.body('channel_identity_id', 'granted')
    if (!findIdentity(channel_identity_id)) throw invalidField('channel_identity_id')
    // A granted value of false is stored too and takes the right away from a member who would
    // inherit it. That differs from deleting the override, which brings the inherited right back.
    accessOf(call.state, call.bot).overrides.set(channel_identity_id, granted)
  }),
  del('/bots/{bot_id}/channel-managers/{channel_identity_id}', MANAGE, ({ state, bot, params }) => {
    // The id isn't looked up first: removing an override that isn't there changes nothing and
    // still succeeds.
    accessOf(state, bot).overrides.delete(params.channel_identity_id)
  }),
)
