/*
 * Serves a team's support tickets: opening, answering, moving between statuses and downloading
 * attachments, plus a command that plays the staff. JSON and form requests are first brought to
 * one shape. Creating and replying then both go through storeOnce, which checks the message,
 * recognises a repeated request and only then runs the callback that makes or finds the ticket.
 * Tickets, files and handled requests live in the shared state, and the routes look only at those
 * of the caller's team.
 */
import type { SupportMessage } from '../../../web/src/components/feedback/support-types'
import type { Call } from '../core/call'
import { sha256 } from '../core/codes'
import { Failure } from '../core/failure'
import { limitOf } from '../core/paging'
import { bytes } from '../core/reply'
import { controlPlane, get, post } from '../core/route'
import { slice, type State } from '../core/state'
import {
  addMessage,
  customer,
  newTicket,
  setStatus,
  STAFF,
  type Status,
  storeFiles,
  supportFiles,
  type Ticket,
  ticketRecord,
  tickets,
  type Upload,
} from '../world/support'

const MAX_SUBJECT_LENGTH = 200
/**
 * Measured in UTF-8 bytes, so text outside ASCII reaches the limit of 32768 with fewer characters.
 */
const MAX_BODY_BYTES = 32 * 1024
const MAX_FILES = 5
const MAX_FILE_BYTES = 10 * 1024 ** 2
const STAFF_ANSWER_MS = 10_000

interface Fields {
  request_id?: string
  subject?: string
  body?: string
  follow_up_of_ticket_id?: string
}
type Written = Fields & { files: Upload[] }

/** Handled requests, keyed by user and request id: a digest of what was sent, and the result. */
const requests = slice(
  'support-requests',
  () => new Map<string, { digest: string; ticketId: string; message: SupportMessage }>(),
)

/**
 * The header must be present before call.team is read, so a request that names no team fails with
 * 400.
 */
function teamIdOf(call: Call): string {
  if (!call.header('x-team-id')) throw new Failure(400, 'SUPPORT_TEAM_REQUIRED')
  return call.team.id
}

function ticketsOf(call: Call): Ticket[] {
  const teamId = teamIdOf(call)
  return tickets(call.state).filter((ticket) => ticket.teamId === teamId)
}

/**
 * The search covers only the caller's team, so another team's ticket gives the same 404 as an
 * unknown id. Without a second argument the id comes from the path.
 */
function ticketOf(call: Call, id = call.params.ticket_id): Ticket {
  const ticket = ticketsOf(call).find(({ record }) => record.ticket_id === id)
  if (!ticket) throw new Failure(404, 'SUPPORT_TICKET_NOT_FOUND')
  return ticket
}

/**
 * The empty list comes after the spread, so a files member in the JSON body is replaced and
 * uploads can only arrive through a form.
 */
const fromJson = (call: Call): Written => ({ ...call.body<Fields>(), files: [] })

async function fromForm(call: Call): Promise<Written> {
  const form = await call.form()
  const files = form.getAll('files').filter((part) => part instanceof File)
  // Count and sizes are checked before any content is encoded. A file of exactly 10485760 bytes
  // still passes.
  if (files.length > MAX_FILES) throw new Failure(400, 'SUPPORT_TOO_MANY_ATTACHMENTS')
  if (files.some(({ size }) => size > MAX_FILE_BYTES)) throw new Failure(413, 'SUPPORT_ATTACHMENT_TOO_LARGE')
  // The reads all start here and are awaited together in the result, which keeps the form's order.
  const uploads = files.map(async (file) => ({
    name: file.name,
    type: file.type,
    base64: Buffer.from(await file.arrayBuffer()).toString('base64'),
  }))
  // A form sends every line break as CR LF.
  const text = (name: keyof Fields) => form.get(name)?.toString().replaceAll('\r\n', '\n')
  return {
    request_id: text('request_id'),
    subject: text('subject'),
    body: text('body'),
    follow_up_of_ticket_id: text('follow_up_of_ticket_id'),
    files: await Promise.all(uploads),
  }
}

/** Adds the message to the ticket that `target` names or makes. A repeated request id gets the first answer. */
function storeOnce(call: Call, written: Written, target: () => Ticket) {
  const { state, user } = call
  const { request_id, body = '', files } = written
  const teamId = teamIdOf(call)
  // Text alone or files alone are enough; a body of spaces without files is not.
  const isEmpty = !body.trim() && files.length === 0
  if (!request_id || isEmpty || Buffer.byteLength(body) > MAX_BODY_BYTES) {
    throw new Failure(400, 'SUPPORT_INVALID_ARGUMENT')
  }
  // The key holds the user but not the team, so an id reused in a second team meets the first
  // entry and fails on the digest.
  const key = `${user.id} ${request_id}`
  // The digest takes in team, path parameters and the whole message with its files. Sending the
  // same id to another ticket or with changed text is therefore a 409, not a repeat.
  const digest = sha256(JSON.stringify([teamId, call.params, written]))
  const earlier = requests(state).get(key)
  if (earlier && earlier.digest !== digest) throw new Failure(409, 'SUPPORT_IDEMPOTENCY_PAYLOAD_MISMATCH')
  // The ticket is looked up again, so a repeat shows its present status beside the message that
  // was first stored.
  if (earlier) return { ticket: ticketRecord(ticketOf(call, earlier.ticketId)), message: earlier.message }

  // Runs only for a new, valid message. If it throws, neither the message nor its files have been
  // stored.
  const ticket = target()
  const message = addMessage(ticket, customer(user), body, { attachments: storeFiles(state, teamId, files) })
  // Any customer message makes the ticket OPEN, the status that answerAsStaff requires before it
  // speaks.
  setStatus(ticket, customer(user), 'OPEN')
  // Recorded last, so a request that failed earlier can be sent again under the same id.
  requests(state).set(key, { digest, ticketId: ticket.record.ticket_id, message })
  return { ticket: ticketRecord(ticket), message }
}

function answerAsStaff(state: State, ticket: Ticket) {
  // By the time the timer fires the ticket may have left the state or changed status, and then no
  // answer is added.
  if (!tickets(state).includes(ticket) || ticket.status !== 'OPEN') return
  addMessage(ticket, STAFF, 'Thank you for the report. Does it still happen after a restart?')
  setStatus(ticket, STAFF, 'WAITING_CUSTOMER')
}

const create = (call: Call, written: Written) =>
  storeOnce(call, written, () => {
    const { state, team, user } = call
    const { subject = '', follow_up_of_ticket_id } = written
    // A follow-up must name a ticket of the same team, or this throws 404. The check below also
    // wants that ticket CLOSED.
    const earlier = follow_up_of_ticket_id ? ticketOf(call, follow_up_of_ticket_id) : undefined
    if (!subject.trim() || subject.length > MAX_SUBJECT_LENGTH || (earlier && earlier.status !== 'CLOSED')) {
      throw new Failure(400, 'SUPPORT_INVALID_ARGUMENT')
    }
    // Numbers run per team and are taken before the push: with three tickets present, the new one
    // is number 4.
    const ticket = newTicket(team.id, ticketsOf(call).length + 1, subject, customer(user))
    if (earlier)
      Object.assign(ticket.record, { follow_up_of_ticket_id, follow_up_of_number: earlier.record.number })
    tickets(state).push(ticket)
    if (state.options.playsOutsiders) state.after(STAFF_ANSWER_MS, () => answerAsStaff(state, ticket))
    return ticket
  })

const reply = (call: Call, written: Written) =>
  storeOnce(call, written, () => {
    const ticket = ticketOf(call)
    // The two codes tell the client what to do next: no customer route leads out of CLOSED, while
    // a RESOLVED ticket accepts replies again once it is reopened.
    if (ticket.status === 'CLOSED') throw new Failure(409, 'SUPPORT_TICKET_CLOSED')
    if (ticket.status === 'RESOLVED') throw new Failure(409, 'SUPPORT_REOPEN_REQUIRED')
    return ticket
  })

/**
 * Builds the handler for one status change. Reopening, for example, allows only RESOLVED as its
 * start, so a CLOSED ticket gives 409.
 */
const transition = (from: Status[], to: Status) => (call: Call) => {
  const ticket = ticketOf(call)
  if (!from.includes(ticket.status)) throw new Failure(409, 'SUPPORT_INVALID_STATUS_TRANSITION')
  setStatus(ticket, customer(call.user), to)
  return { ticket: ticketRecord(ticket) }
}

export default controlPlane(
  get('/support/tickets', (call) => ({
    tickets: ticketsOf(call)
      .map(ticketRecord)
      .sort((a, b) => Date.parse(b.updated_at ?? '') - Date.parse(a.updated_at ?? ''))
      .slice(0, limitOf(call.query, 50)),
  })),
  post('/support/tickets', (call) => create(call, fromJson(call))),
  post('/support/tickets:upload', async (call) => create(call, await fromForm(call))),

  get('/support/tickets/{ticket_id}', (call) => ({ ticket: ticketRecord(ticketOf(call)) })),
  get('/support/tickets/{ticket_id}/timeline', (call) => ({
    entries: ticketOf(call).timeline.slice(-limitOf(call.query, 50)),
  })),
  post('/support/tickets/{ticket_id}/messages', (call) => reply(call, fromJson(call))),
  post('/support/tickets/{ticket_id}/messages:upload', async (call) => reply(call, await fromForm(call))),

  post(
    '/support/tickets/{ticket_id}:resolve',
    transition(['OPEN', 'WAITING_CUSTOMER', 'WAITING_INTERNAL'], 'RESOLVED'),
  ),
  post('/support/tickets/{ticket_id}:reopen', transition(['RESOLVED'], 'OPEN')),
  post('/support/tickets/{ticket_id}:confirm-resolved', transition(['RESOLVED'], 'CLOSED')),

  get('/support/attachments/{attachment_id}', (call) => {
    const teamId = teamIdOf(call)
    const file = supportFiles(call.state).get(call.params.attachment_id)
    // An unknown id leaves file undefined, whose teamId can't equal the caller's, so unknown files
    // and those of other teams give the same 404.
    if (file?.teamId !== teamId) throw new Failure(404, 'SUPPORT_ATTACHMENT_NOT_FOUND')
    return bytes(Buffer.from(file.base64, 'base64'), file.type || 'application/octet-stream', {
      'Content-Disposition': 'attachment',
    })
  }),
)

type StaffArgs = { number?: number; body?: string; files?: Upload[]; status?: Status }

export const commands = {
  /** The staff answers the newest ticket, or that of `number`, with `body` and `files`, or sets its `status`. */
  staff: ({ number, body, files = [], status = 'WAITING_CUSTOMER' }: StaffArgs, state: State) => {
    // Without a number the last ticket in the list matches. Numbers repeat between teams, so a
    // given number picks the last ticket that carries it, whatever its team.
    const ticket = tickets(state).findLast(({ record }) => !number || record.number === number)
    if (!ticket) throw new Failure(404, 'SUPPORT_TICKET_NOT_FOUND')
    if (body) addMessage(ticket, STAFF, body, { attachments: storeFiles(state, ticket.teamId, files) })
    setStatus(ticket, STAFF, status)
    return ticketRecord(ticket)
  },
}
