import { routeConversationLabel } from '@/store/chat-list.utils'
import { asRecord, pickString, trimmedText } from '@/utils/records'
import type { SessionSummary } from '@/store/chat/types'

/** The session's own title, else the name of its conversation on a channel; empty when there is neither. */
export const sessionTitle = (session: SessionSummary) =>
  trimmedText(session.title) || routeConversationLabel(session)

/** The other side of a conversation on a messaging platform, as it is addressed there: "@anna". */
export function sessionHandle(session: SessionSummary): string {
  const channel = trimmedText(session.channel_type).toLowerCase()
  if (!channel || channel === 'local') return ''
  const handle =
    pickString(asRecord(session.route_metadata), 'conversation_handle', 'sender_username') ||
    routeConversationLabel(session)
  return handle && `@${handle.replace(/^@/, '')}`
}
