/** Turns the support desk's statuses and people into what the customer sees. */
import { asText } from '@/utils/records'
import type { SupportParticipant, SupportTicketEvent } from './support-types'

export const STATUSES = ['OPEN', 'WAITING_CUSTOMER', 'WAITING_INTERNAL', 'RESOLVED', 'CLOSED'] as const
export type TicketStatus = (typeof STATUSES)[number]
export type CustomerStatus = 'open' | 'awaitingReply' | 'resolved' | 'closed'

/** The status by its plain name. Tickets carry the prefix, events don't. */
export function normalizeTicketStatus(raw: unknown): TicketStatus | undefined {
  const name = asText(raw).replace(/^TICKET_STATUS_/, '')
  return STATUSES.find((status) => status === name)
}

export function customerStatus(status: TicketStatus | undefined): CustomerStatus {
  if (status === 'WAITING_CUSTOMER') return 'awaitingReply'
  if (status === 'RESOLVED') return 'resolved'
  return status === 'CLOSED' ? 'closed' : 'open'
}

export const isStaffKind = (kind: unknown) => asText(kind).replace(/^AUTHOR_KIND_/, '') === 'STAFF'

export type Speaker = { kind: 'support' } | { kind: 'self' } | { kind: 'member'; id?: string; name?: string }

export function speakerOf(
  kind: string | undefined,
  participant: SupportParticipant | undefined,
  selfUserId: string,
): Speaker {
  if (isStaffKind(kind)) return { kind: 'support' }
  if (selfUserId && participant?.user_id === selfUserId) return { kind: 'self' }
  const name = participant?.deleted ? undefined : participant?.display_name
  return { kind: 'member', id: participant?.user_id || undefined, name: name || undefined }
}

export const sameSpeaker = (a: Speaker, b: Speaker) =>
  a.kind === 'member' && b.kind === 'member' ? a.id === b.id : a.kind === b.kind

export type Milestone = 'resolved' | 'closed' | 'reopened'
export interface MilestoneStep {
  milestone: Milestone
  speaker: Speaker
  at?: string
}
export type MilestoneSteps = [MilestoneStep, ...MilestoneStep[]]

/** The milestone that a status change means, if any. Whose turn it is changes with every message, and is none. */
export function statusMilestone({ kind, payload }: SupportTicketEvent): Milestone | undefined {
  if (kind !== 'TICKET_EVENT_KIND_STATUS_CHANGED') return undefined
  const from = normalizeTicketStatus(payload?.from)
  const to = normalizeTicketStatus(payload?.to)
  if (to === 'RESOLVED') return 'resolved'
  if (to === 'CLOSED') return 'closed'
  return to === 'OPEN' && (from === 'RESOLVED' || from === 'CLOSED') ? 'reopened' : undefined
}

/** The first and the last of several milestones in a row, or only the last if both say the same. */
export function summarizeMilestones(steps: MilestoneSteps): { first?: MilestoneStep; last: MilestoneStep } {
  const [first] = steps
  const last = steps.at(-1) ?? first
  const isRepeat = first.milestone === last.milestone && sameSpeaker(first.speaker, last.speaker)
  return isRepeat ? { last } : { first, last }
}
