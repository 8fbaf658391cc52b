/** The list of people and group chats, joined from rules, managers and what the server has seen. */
import type {
  AclEffect,
  AclRule,
  AclRuleInput,
  ChannelIdentityCandidate,
  ChannelManagerEntry,
  ObservedConversation,
} from '@tavro/sdk'
import { isPureGroupRule, isPureIdentityRule, isRuleEnabled } from './access-rules'

/** A person, or with a `conversationId` a group chat. */
export interface Subject {
  key: string
  label: string
  avatarUrl: string
  channelType: string
  conversationId?: string
}

export interface AccessMemberRow extends Subject {
  /** Every plain rule of this member, switched off or on. There can be several, and they change together. */
  rules: AclRule[]
  chat: boolean
  manager?: ChannelManagerEntry
  manage: boolean
}

const groupKey = (platform: string, conversationId: string) => `group:${platform}:${conversationId}`

export const identitySubject = ({ id = '', ...seen }: ChannelIdentityCandidate): Subject => ({
  key: id,
  label: seen.display_name || seen.channel_subject_id || id,
  avatarUrl: seen.avatar_url ?? '',
  channelType: seen.channel ?? '',
})

export const groupSubject = ({
  channel = '',
  conversation_id = '',
  ...seen
}: ObservedConversation): Subject => ({
  key: groupKey(channel, conversation_id),
  label: seen.conversation_name || conversation_id,
  avatarUrl: seen.conversation_avatar_url ?? '',
  channelType: channel,
  conversationId: conversation_id,
})

const identityOf = (record: AclRule | ChannelManagerEntry) =>
  identitySubject({
    id: record.channel_identity_id,
    display_name: record.channel_identity_display_name,
    channel_subject_id: record.channel_subject_id,
    avatar_url: record.channel_identity_avatar_url,
    channel: record.channel_type,
  })

const groupOf = (rule: AclRule) =>
  groupSubject({
    channel: rule.subject_channel_type,
    conversation_id: rule.source_scope?.conversation_id,
    conversation_name: rule.source_conversation_name,
    conversation_avatar_url: rule.source_conversation_avatar_url,
  })

export function newRuleFor({ key, channelType, conversationId }: Subject, effect: AclEffect): AclRuleInput {
  if (!conversationId) return { enabled: true, effect, channel_identity_id: key }
  const source_scope = { conversation_type: 'group', conversation_id: conversationId }
  return { enabled: true, effect, subject_channel_type: channelType, source_scope }
}

function fillGaps(row: Subject, from: Subject) {
  if (row.label === (row.conversationId ?? row.key)) row.label = from.label
  row.avatarUrl ||= from.avatarUrl
  row.channelType ||= from.channelType
}

export interface MemberSources {
  listEffect: AclEffect
  /** The rules with the list's effect. */
  rules: readonly AclRule[]
  managers: readonly ChannelManagerEntry[]
  /** Members whose rule is on its way to the server. */
  adding: readonly Subject[]
  /** Used for names and pictures only. */
  candidates: readonly Subject[]
}

export function buildMemberRows({
  listEffect,
  rules,
  managers,
  adding,
  candidates,
}: MemberSources): AccessMemberRow[] {
  const rows = new Map<string, Subject & Pick<AccessMemberRow, 'rules' | 'manager'>>()
  function rowOf(subject: Subject) {
    const row = rows.get(subject.key) ?? { ...subject, rules: [] }
    rows.set(subject.key, row)
    fillGaps(row, subject)
    return row
  }

  for (const entry of managers) if (entry.channel_identity_id) rowOf(identityOf(entry)).manager = entry
  for (const rule of rules.filter(isPureIdentityRule)) rowOf(identityOf(rule)).rules.push(rule)
  for (const rule of rules.filter(isPureGroupRule)) rowOf(groupOf(rule)).rules.push(rule)
  for (const subject of adding) rowOf(subject)
  for (const candidate of candidates) if (rows.has(candidate.key)) rowOf(candidate)

  return [...rows.values()]
    .map((row) => {
      const isListed = row.rules.some(isRuleEnabled) || adding.some(({ key }) => key === row.key)
      return { ...row, chat: isListed === (listEffect === 'allow'), manage: !!row.manager?.manage }
    })
    .toSorted((a, b) => a.label.localeCompare(b.label))
}
