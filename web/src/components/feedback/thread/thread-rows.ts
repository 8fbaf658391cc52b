/** A ticket's timeline as the rows of a conversation. */
import type { Translate } from '@/utils/translate'
import {
  type MilestoneStep,
  type MilestoneSteps,
  sameSpeaker,
  type Speaker,
  speakerOf,
  statusMilestone,
  summarizeMilestones,
} from '../status'
import type { SupportMessage, SupportTimelineEntry } from '../support-types'

/**
 * The steps are never empty, since a row is opened with its first one. The summary relies on that.
 */
export type ThreadRow =
  | { kind: 'message'; key: string; message: SupportMessage; speaker: Speaker }
  | { kind: 'milestones'; key: string; steps: MilestoneSteps }

/** Status changes with no message between them share a row. */
export function threadRows(timeline: readonly SupportTimelineEntry[], selfUserId: string): ThreadRow[] {
  const rows: ThreadRow[] = []
  for (const { message, event } of timeline) {
    if (message) {
      const speaker = speakerOf(message.author_kind, message.author, selfUserId)
      rows.push({ kind: 'message', key: message.message_id, message, speaker })
      continue
    }
    const milestone = event && statusMilestone(event)
    // A change of turn is skipped without ending the open row: RESOLVED, WAITING_CUSTOMER, CLOSED
    // gives one row with two steps.
    if (!milestone) continue
    const step = {
      milestone,
      speaker: speakerOf(event.actor_kind, event.actor, selfUserId),
      at: event.created_at,
    }
    const last = rows.at(-1)
    // Later steps join the open row, which keeps the id of its first event as its key, so the key
    // stays the same as the row grows.
    if (last?.kind === 'milestones') last.steps.push(step)
    else rows.push({ kind: 'milestones', key: event.ticket_event_id, steps: [step] })
  }
  return rows
}

/**
 * The place matters only for the reader, who is "You" at the start of a sentence and "you" within
 * it. A member without a name, as after removal, is called a former member.
 */
export function speakerName(speaker: Speaker, t: Translate, place: 'start' | 'inline' = 'start'): string {
  if (speaker.kind === 'support') return t('feedback.thread.support', {})
  if (speaker.kind === 'member') return speaker.name ?? t('feedback.thread.formerMember', {})
  return t(place === 'start' ? 'feedback.thread.you' : 'feedback.thread.youInline', {})
}

export function milestonesText(steps: MilestoneSteps, t: Translate): string {
  const sentence = ({ milestone, speaker }: MilestoneStep, place?: 'inline') =>
    t(`feedback.thread.milestone.${milestone}`, { actor: speakerName(speaker, t, place) })
  const { first, last } = summarizeMilestones(steps)
  if (!first) return sentence(last)
  // The same speaker isn't named twice: "You marked this as resolved, then closed it". With
  // another speaker the second half is a full sentence: "then you closed this ticket".
  const next = sameSpeaker(first.speaker, last.speaker)
    ? t(`feedback.thread.milestoneAction.${last.milestone}`, {})
    : sentence(last, 'inline')
  return t('feedback.thread.milestoneThen', { first: sentence(first), next })
}
