import { routeConversationLabel, sortByRecency } from '@/store/chat-list.utils'
import type { SessionSummary } from '@/store/chat/types'

const MAX_RESULTS = 50

/** The newest sessions whose title, id or outside conversation holds the text. */
export function searchSessions(sessions: readonly SessionSummary[], text: string): SessionSummary[] {
  const query = text.trim().toLowerCase()
  const matches = (session: SessionSummary) =>
    [session.title ?? '', session.id, routeConversationLabel(session)].some((field) =>
      field.toLowerCase().includes(query),
    )
  return sortByRecency(sessions.filter(matches)).slice(0, MAX_RESULTS)
}
