import type { AclRule } from '@tavro/sdk'
import { expect, it } from 'vitest'
import { effectiveAccessFor, ruleBodyOf, ruleFormOf, ruleScopeDetail, switchedRule } from './access-rules'
import { buildMemberRows, type MemberSources } from './member-rows'

const rule = (fields: Partial<AclRule>): AclRule => ({ id: 'r', enabled: true, effect: 'allow', ...fields })
const ana = { channel_identity_id: 'ana' }
const inKind = (conversation_type: string, conversation_id?: string) => ({
  source_scope: { conversation_type, conversation_id },
})
const ops = { subject_channel_type: 'slack', ...inKind('group', 'C1') }
const rowsOf = (sources: Partial<MemberSources>) =>
  buildMemberRows({ listEffect: 'allow', rules: [], managers: [], adding: [], candidates: [], ...sources })

it.each([
  ['deny', inKind('private'), 'everyone nobody nobody'],
  ['deny', ana, 'listed listed listed'],
  ['deny', { enabled: false }, 'nobody nobody nobody'],
  ['deny', { action: 'other' }, 'nobody nobody nobody'],
  ['allow', { effect: 'deny', ...ana, ...inKind('group') }, 'everyone exceptListed everyone'],
  ['allow', { effect: 'deny', ...inKind('thread') }, 'everyone everyone nobody'],
  ['allow', ana, 'everyone everyone everyone'],
] as const)('sums up "%s" with %j', (defaultEffect, fields, verdicts) => {
  const kinds = ['private', 'group', 'thread']
  expect(kinds.map((kind) => effectiveAccessFor(kind, defaultEffect, [rule(fields)])).join(' ')).toBe(
    verdicts,
  )
})

it.each([
  ['allow', [true, false], true],
  ['allow', [false, false], false],
  ['deny', [true, false], false],
  ['deny', [false], true],
] as const)('in a list that says "%s", rules enabled %j give Chat %s', (listEffect, flags, chat) => {
  const rules = flags.map((enabled) => rule({ ...ana, effect: listEffect, enabled }))
  expect(rowsOf({ listEffect, rules })).toMatchObject([{ chat, rules }])
})

it('takes from the candidates only the names that are missing', () => {
  const candidate = (key: string, label: string) => ({ key, label, avatarUrl: '', channelType: 'slack' })
  const rows = rowsOf({
    rules: [rule(ops), rule({ ...ana, channel_identity_display_name: 'Ana' })],
    candidates: [candidate('group:slack:C1', 'Ops'), candidate('ana', 'Other'), candidate('ben', 'Ben')],
  })
  expect(rows.map(({ label }) => label)).toEqual(['Ana', 'Ops'])
})

it('keeps every other field when a rule is switched or edited', () => {
  const source_scope = { conversation_type: 'thread', conversation_id: 'C1', thread_id: 'T7' }
  const fields = {
    effect: 'allow',
    ...ana,
    subject_channel_type: 'slack',
    source_scope,
    description: 'Audit',
  } as const
  const stored = rule({ ...fields, source_conversation_name: 'Ops' })
  expect(switchedRule(stored, false)).toEqual({ ...fields, enabled: false })
  expect(ruleBodyOf({ ...ruleFormOf(stored), description: 'New' }, 'allow')).toEqual({
    ...fields,
    enabled: true,
    description: 'New',
  })
  expect(ruleScopeDetail(stored)).toBe('Ops (C1) · thread:T7')
})
