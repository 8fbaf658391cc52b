/** The support desk's calls. Each names its team, since the current one may change while it runs. */
import { platformFetch } from '@/lib/api-client'
import { forTeam, platformApiErrorFromResponse, platformJson } from '@/lib/platform-api'
import { utf8ByteLength } from '@/utils/format-bytes'
import type {
  SupportStatusAction,
  SupportTicket,
  SupportTimelineEntry,
  SupportWriteAnswer,
} from './support-types'

/**
 * 32,768 bytes. The bound itself still fits, since the check below asks for more than this.
 */
export const SUPPORT_BODY_MAX_BYTES = 32 * 1024
export const TICKET_LIST_LIMIT = 50

/**
 * Counts UTF-8 bytes, not characters: 20,000 Cyrillic letters take two bytes each, 40,000 in all,
 * and are too long, while 32,768 ASCII letters just fit.
 */
export const isBodyTooLong = (body: string) => utf8ByteLength(body) > SUPPORT_BODY_MAX_BYTES

export interface NewSupportTicket {
  requestId: string
  subject: string
  body: string
  followUpOfTicketId?: string
  files: readonly File[]
}
export interface NewSupportMessage {
  ticketId: string
  requestId: string
  body: string
  files: readonly File[]
}

/**
 * Encoding keeps an id with a slash or question mark within one path segment. Suffixes such as
 * `:resolve` have to be added after this call, or their colon would be encoded too.
 */
const ticketPath = (ticketId: string) => `/support/tickets/${encodeURIComponent(ticketId)}`

export async function fetchSupportTickets(teamId: string) {
  const path = `/support/tickets?limit=${TICKET_LIST_LIMIT}`
  return (await platformJson<{ tickets?: SupportTicket[] }>(path, forTeam(teamId))).tickets ?? []
}

export async function fetchSupportTicket(teamId: string, ticketId: string) {
  const { ticket } = await platformJson<{ ticket?: SupportTicket }>(ticketPath(ticketId), forTeam(teamId))
  // Callers read `ticket_id` from the result, so an answer without a ticket fails the read instead
  // of passing undefined on.
  if (!ticket) throw new Error('The answer holds no ticket')
  return ticket
}

export async function fetchSupportTimeline(teamId: string, ticketId: string) {
  const path = `${ticketPath(ticketId)}/timeline?limit=200`
  return (await platformJson<{ entries?: SupportTimelineEntry[] }>(path, forTeam(teamId))).entries ?? []
}

/**
 * Posts JSON when there are no files, and otherwise a multipart form to the same path with
 * `:upload` at its end. Both carry the same fields and the headers for the given team.
 */
function write(teamId: string, path: string, fields: Record<string, string>, files: readonly File[] = []) {
  const headers = new Headers(forTeam(teamId).headers)
  if (files.length === 0) {
    headers.set('Content-Type', 'application/json')
    return platformJson<SupportWriteAnswer>(path, { method: 'POST', headers, body: JSON.stringify(fields) })
  }
  // This branch sets no Content-Type, because the browser has to write it together with the form's
  // boundary.
  const body = new FormData()
  for (const [name, value] of Object.entries(fields)) body.append(name, value)
  // Appending under one name keeps every file, where `set` would leave only the last.
  for (const file of files) body.append('files', file, file.name)
  return platformJson<SupportWriteAnswer>(`${path}:upload`, { method: 'POST', headers, body })
}

export function createSupportTicket(input: NewSupportTicket, teamId: string) {
  const { requestId, subject, body, followUpOfTicketId, files } = input
  const fields: Record<string, string> = { request_id: requestId, subject, body }
  // Added only when present: a form would send undefined as the text "undefined".
  if (followUpOfTicketId) fields.follow_up_of_ticket_id = followUpOfTicketId
  return write(teamId, '/support/tickets', fields, files)
}

export const appendSupportMessage = (
  { ticketId, requestId, body, files }: NewSupportMessage,
  teamId: string,
) => write(teamId, `${ticketPath(ticketId)}/messages`, { request_id: requestId, body }, files)

export const changeSupportTicketStatus = (ticketId: string, action: SupportStatusAction, teamId: string) =>
  write(teamId, `${ticketPath(ticketId)}:${action}`, {})

/** Fetches the bytes of an attachment, since an image or a link can't send the team's header. */
export async function fetchSupportAttachment(attachmentId: string): Promise<Blob> {
  const response = await platformFetch(`/support/attachments/${encodeURIComponent(attachmentId)}`)
  // Without this check, the body of an error answer would be returned as the attachment's bytes.
  if (!response.ok) throw await platformApiErrorFromResponse(response)
  return response.blob()
}
