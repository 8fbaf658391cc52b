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
