/** The support desk's records, as the control plane sends them. */

export interface SupportParticipant {
  user_id?: string
  display_name?: string
  /** The account was removed, and its name is not shown. */
  deleted?: boolean
}

export interface SupportTicket {
  ticket_id: string
  number?: number
  subject?: string
  status?: string
  created_at?: string
  updated_at?: string
  requester?: SupportParticipant
  follow_up_of_ticket_id?: string
  follow_up_of_number?: number
}

export interface SupportAttachment {
  attachment_id: string
  filename?: string
  content_type?: string
  deleted_at?: string
}

export interface SupportMessage {
  message_id: string
  /** Markdown when the staff wrote it. */
  body?: string
  author_kind?: string
  author?: SupportParticipant
  attachments?: SupportAttachment[]
  created_at?: string
  edited_at?: string
  deleted_at?: string
}

export interface SupportTicketEvent {
  ticket_event_id: string
  kind?: string
  payload?: { from?: string; to?: string }
  actor_kind?: string
  actor?: SupportParticipant
  created_at?: string
}

/** Either a message or an event. */
export interface SupportTimelineEntry {
  message?: SupportMessage
  event?: SupportTicketEvent
}

export interface SupportWriteAnswer {
  ticket?: SupportTicket
  message?: SupportMessage
}

export type SupportStatusAction = 'resolve' | 'reopen' | 'confirm-resolved'
