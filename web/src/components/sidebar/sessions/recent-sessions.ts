import { normalizedSessionMode, sortByRecency } from '@/store/chat-list.utils'
import type { SessionSummary } from '@/store/chat/types'
import { oneOf } from '@/utils/one-of'

const isShownMode = oneOf(['chat', 'discuss', 'schedule'])

/**
 * The sessions under Recents, the latest change first: without those that a folder shows, and with a new chat only once its first
 * message is on its way. It orders what is loaded; the server pages the list by the time of the last change.
 */
export const recentSessions = (
  sessions: readonly SessionSummary[],
  isSessionTentative: (sessionId: string) => boolean,
  liveFolderIds: ReadonlySet<string>,
) =>
  sortByRecency(
    sessions.filter(
      (session) =>
        isShownMode(normalizedSessionMode(session)) &&
        !isSessionTentative(session.id) &&
        !liveFolderIds.has(session.workdir_id?.trim() ?? ''),
    ),
  )
