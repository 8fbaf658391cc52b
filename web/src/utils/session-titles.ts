import type { SessionSummary } from '@tavro/sdk'
import { asRecord, pickString, trimmedText } from './records'

/** Who or what a conversation of another platform is with. */
export const routeConversationLabel = (session: SessionSummary | null | undefined): string =>
  pickString(asRecord(session?.route_metadata), 'conversation_name', 'sender_display_name', 'sender_username')

/** The session's own title, else the name of its conversation on a channel; empty when there is neither. */
export const sessionTitle = (session: SessionSummary | null | undefined) =>
  trimmedText(session?.title) || routeConversationLabel(session)

/** The other side of a conversation on a messaging platform, as it is addressed there: "@anna". */
export function sessionHandle(session: SessionSummary): string {
  const channel = trimmedText(session.channel_type).toLowerCase()
  if (!channel || channel === 'local') return ''
  const handle =
    pickString(asRecord(session.route_metadata), 'conversation_handle', 'sender_username') ||
    routeConversationLabel(session)
  return handle && `@${handle.replace(/^@/, '')}`
}
