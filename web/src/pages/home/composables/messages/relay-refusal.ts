/** The platform's model relay refuses a call for billing or for abuse. What helps depends on which, and on who asks. */
import { SUPPORT_URL } from '@/constants/support'
import { canManageTeamRole } from '@/lib/team-api'
import { formatDateTime } from '@/utils/date-time'
import { asText, type OpenRecord } from '@/utils/records'

const resolution = {
  'relay_refusal.included_quota_exhausted': 'billing',
  'relay_refusal.overage_cap_reached': 'billing',
  'relay_refusal.wallet_balance_insufficient': 'billing',
  'relay_refusal.rate_limited': 'support',
  'relay_refusal.account_suspended': 'support',
} as const

type RelayRefusalCode = keyof typeof resolution
export type RelayRefusalAction = { kind: 'billing' | 'contact-admin' } | { kind: 'support'; href: string }

export const isRelayRefusalCode = (code: string): code is RelayRefusalCode => Object.hasOwn(resolution, code)

export function relayRefusalAction(code: RelayRefusalCode, role: unknown): RelayRefusalAction {
  if (resolution[code] === 'support') return { kind: 'support', href: SUPPORT_URL }
  return { kind: canManageTeamRole(role) ? 'billing' : 'contact-admin' }
}

/** When the plan's allowance renews; the empty text where that is not known or doesn't apply. */
export const relayRefusalResetsAt = (code: string, args: OpenRecord, locale: string) =>
  code === 'relay_refusal.included_quota_exhausted'
    ? formatDateTime(asText(args.resets_at), { locale, fallback: '', invalidFallback: '' })
    : ''
