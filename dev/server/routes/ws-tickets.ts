/*
 * Issues the calling user a ticket for their team, with its stated lifetime.
 */
import { controlPlane, post } from '../core/route'
import { issueTicket } from '../world/accounts'

export default controlPlane(
  post('/ws-tickets', ({ state, user, team }) => ({
    ticket: issueTicket(state, user.id, team.id),
    expires_in: 60,
  })),
)
