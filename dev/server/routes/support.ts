import type { SupportTicket } from '../../../web/src/components/feedback/support-types'
import { controlPlane, get } from '../core/route'
import { slice } from '../core/state'
import { people } from '../world/accounts'
import { daysAgo, NORTHWIND } from '../world/teams'

/** By team, the latest first. */
const tickets = slice('support-tickets', () => {
  const ticket: SupportTicket = {
    ticket_id: '5e0c7a52-61d4-4c1b-9f0a-2d8b7c4e5001',
    number: 1,
    subject: 'The nightly import started an hour late',
    status: 'TICKET_STATUS_RESOLVED',
    created_at: daysAgo(21),
    updated_at: daysAgo(19),
    requester: { user_id: people.elena, display_name: 'Elena Krüger' },
  }
  return new Map([[NORTHWIND, [ticket]]])
})

export default controlPlane(
  get('/support/tickets', ({ state, team, query }) => ({
    tickets: (tickets(state).get(team.id) ?? []).slice(0, Number(query.get('limit')) || 50),
  })),
)
