import { normalizedSessionMode, sortByRecency } from '@/store/chat-list.utils'
import type { SessionSummary } from '@/store/chat/types'
import { oneOf } from '@/utils/one-of'

const isShownMode = oneOf(['chat', 'discuss', 'schedule'])

/**
 * What stands under Recents, newest first: not what a folder shows, and a new chat only once its first message is on
 * its way.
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
