/*
 * Checks which rows a timeline gives and how its status changes read as sentences. Each case is a
 * short script that is expanded into timeline entries, grouped into rows for the reader "me" and
 * told in the app's own translations. A message row is reduced to the word "message", which shows
 * where it splits the status changes.
 */
import { expect, it } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import type { SupportTimelineEntry } from '../support-types'
import { milestonesText, threadRows } from './thread-rows'

/**
 * Kim and the namesake differ only by id, so a comparison by name would wrongly join them. The
 * name "Secret" must not turn up in any sentence.
 */
const ACTORS = {
  staff: { actor_kind: 'AUTHOR_KIND_STAFF' },
  me: { actor: { user_id: 'me' } },
  kim: { actor: { user_id: 'kim-1', display_name: 'Kim' } },
  namesake: { actor: { user_id: 'kim-2', display_name: 'Kim' } },
  gone: { actor: { user_id: 'gone', display_name: 'Secret', deleted: true } },
}

/** "staff RESOLVED, message, me OPEN", beginning with an open ticket. */
function timelineOf(script: string): SupportTimelineEntry[] {
  // Each change starts from the status the one before it left. In "gone CLOSED, message, staff
  // OPEN" the last step goes from CLOSED to OPEN, which makes it a reopening.
  let status = 'OPEN'
  return script.split(', ').map((step, index) => {
    const [actor, to] = step.split(' ')
    if (!to) return { message: { message_id: `${index}` } }
    const payload = { from: status, to }
    status = to
    const kind = 'TICKET_EVENT_KIND_STATUS_CHANGED'
    return { event: { ticket_event_id: `${index}`, kind, payload, ...ACTORS[actor as keyof typeof ACTORS] } }
  })
}

it.each([
  ['staff RESOLVED, me CLOSED', ['Tavro Support marked this as resolved, then you closed this ticket']],
  ['me RESOLVED, me CLOSED', ['You marked this as resolved, then closed it']],
  [
    'staff RESOLVED, me OPEN, staff WAITING_CUSTOMER, staff RESOLVED',
    ['Tavro Support marked this as resolved'],
  ],
  ['kim RESOLVED, namesake CLOSED', ['Kim marked this as resolved, then Kim closed this ticket']],
  ['staff WAITING_INTERNAL, staff OPEN', []],
  [
    'gone CLOSED, message, staff OPEN',
    ['Former member closed this ticket', 'message', 'Tavro Support reopened this ticket'],
  ],
])('tells %s', async (script, told) => {
  await i18nReady
  const rows = threadRows(timelineOf(script), 'me')
  expect(
    rows.map((row) => (row.kind === 'message' ? 'message' : milestonesText(row.steps, i18n.global.t))),
  ).toEqual(told)
})
