import { sortByRecency } from '@/store/chat-list.utils'
import type { SessionSummary } from '@/store/chat/types'
import { matchesSearch } from '@/utils/matches-search'
import { routeConversationLabel } from '@/utils/session-titles'

export const MAX_RESULTS = 50

/** The newest sessions whose title, id or outside conversation holds the text. */
export function searchSessions(sessions: readonly SessionSummary[], text: string): SessionSummary[] {
  const matches = (session: SessionSummary) =>
    matchesSearch(text, [session.title, session.id, routeConversationLabel(session)])
  return sortByRecency(sessions.filter(matches)).slice(0, MAX_RESULTS)
}
