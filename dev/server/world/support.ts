/** The support desk's tickets, each with its public timeline. */
import { randomUUID } from 'node:crypto'
import type {
  SupportAttachment,
  SupportMessage,
  SupportParticipant,
  SupportTicket,
  SupportTimelineEntry,
} from '../../../web/src/components/feedback/support-types'
import { slice, type State } from '../core/state'
import { people, type User, users } from './accounts'
import { daysAgo, NORTHWIND } from './teams'

/**
 * Kept without the prefix that clients see; `ticketRecord` adds it on the way out.
 */
export type Status = 'OPEN' | 'WAITING_CUSTOMER' | 'WAITING_INTERNAL' | 'RESOLVED' | 'CLOSED'

/**
 * The status lives here and not in `record`, so a change to it has to go through `setStatus`,
 * which also writes the timeline.
 */
export interface Ticket {
  teamId: string
  status: Status
  record: SupportTicket
  timeline: SupportTimelineEntry[]
}

export interface Actor {
  kind: 'AUTHOR_KIND_STAFF' | 'AUTHOR_KIND_CUSTOMER'
  participant: SupportParticipant
}

export const STAFF: Actor = { kind: 'AUTHOR_KIND_STAFF', participant: { display_name: 'Support' } }

/**
 * Id and name are copied when this is called, so a later rename doesn't reach entries already
 * written. Without a user the result has neither, and is marked as deleted.
 */
export const customer = (user?: User): Actor => ({
  kind: 'AUTHOR_KIND_CUSTOMER',
  participant: { user_id: user?.id, display_name: user?.displayName, deleted: !user },
})

/**
 * Builds a new object and leaves the stored record as it is: 'OPEN' goes out as
 * 'TICKET_STATUS_OPEN'. The timeline and the team id are not part of it.
 */
export const ticketRecord = ({ record, status }: Ticket) => ({ ...record, status: `TICKET_STATUS_${status}` })

/**
 * The ticket starts open with an empty timeline, and is not yet in `tickets`. The caller picks the
 * number and adds the first message with `addMessage`.
 */
export function newTicket(
  teamId: string,
  number: number,
  subject: string,
  by: Actor,
  at = daysAgo(0),
): Ticket {
  const record = {
    ticket_id: randomUUID(),
    number,
    subject,
    requester: by.participant,
    created_at: at,
    updated_at: at,
  }
  return { teamId, status: 'OPEN', record, timeline: [] }
}

/**
 * Leaves the status alone: a reply to a resolved ticket doesn't reopen it unless `setStatus` is
 * called too.
 */
export function addMessage(
  ticket: Ticket,
  by: Actor,
  body: string,
  { attachments = [] as SupportAttachment[], at = daysAgo(0) } = {},
): SupportMessage {
  const message = {
    message_id: randomUUID(),
    body,
    author_kind: by.kind,
    author: by.participant,
    attachments,
    created_at: at,
  }
  ticket.timeline.push({ message })
  // Takes `at` without comparing it to the old value, so backdated entries must be added oldest
  // first.
  ticket.record.updated_at = at
  return message
}

/**
 * Setting the present status again adds no event and doesn't touch `updated_at`.
 */
export function setStatus(ticket: Ticket, by: Actor, to: Status, at = daysAgo(0)) {
  if (ticket.status === to) return
  // Must be built before the status is assigned below, since `from` reads the old one.
  const event = {
    ticket_event_id: randomUUID(),
    kind: 'TICKET_EVENT_KIND_STATUS_CHANGED',
    payload: { from: ticket.status, to },
    actor_kind: by.kind,
    actor: by.participant,
    created_at: at,
  }
  ticket.timeline.push({ event })
  ticket.status = to
  ticket.record.updated_at = at
}

function seedTickets(state: State): Ticket[] {
  const elena = customer(users(state).get(people.elena))
  const tomas = customer(users(state).get(people.tomas))

  const late = newTicket(NORTHWIND, 1, 'The nightly import started an hour late', elena, daysAgo(21))
  addMessage(late, elena, 'Since Sunday, Mira runs the import at three instead of two.', { at: daysAgo(21) })
  const clocks =
    'The schedule ran in `UTC`, so it moved when your clocks changed. Give the bot your **time zone**.'
  addMessage(late, STAFF, clocks, { at: daysAgo(20) })
  setStatus(late, STAFF, 'RESOLVED', daysAgo(19))

  const upload = newTicket(NORTHWIND, 2, 'Uploading the berth plans stops halfway', tomas, daysAgo(2))
  addMessage(upload, tomas, 'The folder has about 400 drawings. The upload stops near 200.', {
    at: daysAgo(2),
  })
  // 1.8 days are 43.2 hours, which puts this between the first message at 48 hours and the answer
  // at 24.
  addMessage(upload, elena, 'Same here, from the office network.', { at: daysAgo(1.8) })
  const question =
    'Thank you both. To narrow it down:\n\n1. Is the disk full? Run this in the terminal:\n\n   ```sh\n   df -h /data\n   ```\n2. Does it stop at the same file each time?'
  addMessage(upload, STAFF, question, { at: daysAgo(1) })
  setStatus(upload, STAFF, 'WAITING_CUSTOMER', daysAgo(1))
  return [late, upload]
}

/** The tickets of all teams, oldest first. */
export const tickets = slice('support-desk', seedTickets)

/** Keyed by attachment id. */
export const supportFiles = slice(
  'support-files',
  () => new Map<string, { teamId: string; type: string; base64: string }>(),
)

export interface Upload {
  name: string
  type: string
  base64: string
}

/**
 * Returns the attachments in the order of the files, ready for `addMessage`. The file name is only
 * in the attachment; the stored entry has the team, type and content. Each file gets a fresh id,
 * so the same file sent twice is stored twice.
 */
export function storeFiles(state: State, teamId: string, files: Upload[]): SupportAttachment[] {
  return files.map(({ name, type, base64 }) => {
    const id = randomUUID()
    supportFiles(state).set(id, { teamId, type, base64 })
    return { attachment_id: id, filename: name, content_type: type }
  })
}
