/** What the rules of a bot's channel access mean. The server enforces them; this only sorts and sums them up. */
import type { AclEffect, AclRule, AclRuleInput, AclSourceScope } from '@tavro/sdk'
import type { Translate } from '@/utils/translate'

/** The kinds of conversation, and the catalog keys of their names. */
export const SCOPE_LABELS = new Map([
  ['private', 'bots.access.privateConversationGroup'],
  ['group', 'bots.access.groupConversationGroup'],
  ['thread', 'bots.access.threadConversationGroup'],
])

/** The effect of the listed rules, which are the exceptions from the default. */
export const listEntryEffect = (defaultEffect: AclEffect): AclEffect =>
  defaultEffect === 'allow' ? 'deny' : 'allow'

const hasScope = ({ source_scope = {} }: AclRule) => Object.values(source_scope ?? {}).some(Boolean)

export const isPureIdentityRule = (rule: AclRule) =>
  !!rule.channel_identity_id && !rule.subject_channel_type && !hasScope(rule)

export const isPureGroupRule = ({ channel_identity_id, subject_channel_type, source_scope }: AclRule) =>
  !channel_identity_id &&
  !!subject_channel_type &&
  source_scope?.conversation_type === 'group' &&
  !!source_scope.conversation_id

export const isAdvancedRule = (rule: AclRule) => !isPureIdentityRule(rule) && !isPureGroupRule(rule)

export const isRuleEnabled = (rule: AclRule) => rule.enabled !== false

const isInForce = (rule: AclRule) => isRuleEnabled(rule) && (!rule.action || rule.action === 'chat.trigger')

function isWideOpen({ channel_identity_id, subject_channel_type, source_scope }: AclRule) {
  return (
    !channel_identity_id &&
    !subject_channel_type &&
    !source_scope?.conversation_id &&
    !source_scope?.thread_id
  )
}

/** Who may chat in one kind of conversation. */
export function effectiveAccessFor(kind: string, defaultEffect: AclEffect, rules: readonly AclRule[]) {
  const exceptions = rules
    .filter((rule) => isInForce(rule) && rule.effect === listEntryEffect(defaultEffect))
    .filter((rule) => (rule.source_scope?.conversation_type || kind) === kind)
  const isOpen = defaultEffect === 'allow'
  if (exceptions.some(isWideOpen)) return isOpen ? 'nobody' : 'everyone'
  if (exceptions.length > 0) return isOpen ? 'exceptListed' : 'listed'
  return isOpen ? 'everyone' : 'nobody'
}

/** An update replaces the whole rule, so switching one sends all of it back. */
export function switchedRule(rule: AclRule, enabled: boolean): AclRuleInput {
  const { effect = 'deny', channel_identity_id, subject_channel_type, source_scope, description } = rule
  return { enabled, effect, channel_identity_id, subject_channel_type, source_scope, description }
}

export type RuleForm = ReturnType<typeof ruleFormOf>

/** An empty text is a condition that is not set. */
export const ruleFormOf = (rule?: Partial<AclRule>) => ({
  subjectChannelType: rule?.subject_channel_type ?? '',
  channelIdentityId: rule?.channel_identity_id ?? '',
  sourceConversationType: rule?.source_scope?.conversation_type ?? '',
  sourceConversationId: rule?.source_scope?.conversation_id ?? '',
  sourceThreadId: rule?.source_scope?.thread_id ?? '',
  description: rule?.description ?? '',
})

function buildSourceScope(form: RuleForm): AclSourceScope | undefined {
  const scope = {
    conversation_type: form.sourceConversationType || undefined,
    conversation_id: form.sourceConversationId || undefined,
    thread_id: form.sourceThreadId || undefined,
  }
  return Object.values(scope).some(Boolean) ? scope : undefined
}

export const ruleBodyOf = (form: RuleForm, effect: AclEffect): AclRuleInput => ({
  enabled: true,
  effect,
  channel_identity_id: form.channelIdentityId || undefined,
  subject_channel_type: form.subjectChannelType || undefined,
  source_scope: buildSourceScope(form),
  description: form.description || undefined,
})

export function describeRuleTarget(
  t: Translate,
  rule: AclRule,
  platformName: (type: string) => string,
): string {
  const platform = rule.subject_channel_type && platformName(rule.subject_channel_type)
  const user =
    rule.channel_identity_id &&
    (rule.channel_identity_display_name || rule.channel_subject_id || rule.channel_identity_id)
  if (platform && user) return t('bots.access.platformUserTargetPreview', { platform, user })
  if (platform) return t('bots.access.platformTargetPreview', { platform })
  return user ? t('bots.access.userTargetPreview', { user }) : t('bots.access.subjectAllLabel')
}

export function ruleScopePrefix(t: Translate, { source_scope }: AclRule): string {
  const kind = source_scope?.conversation_type
  if (!kind) return t('bots.access.chatScopeAny')
  const key = SCOPE_LABELS.get(kind)
  return key ? t(key) : kind
}

export function ruleScopeDetail({ source_scope, source_conversation_name }: AclRule): string {
  const id = source_scope?.conversation_id?.trim()
  if (!id) return ''
  const name = source_conversation_name?.trim()
  const conversation = name ? `${name} (${id})` : id
  return source_scope?.thread_id ? `${conversation} · thread:${source_scope.thread_id}` : conversation
}
