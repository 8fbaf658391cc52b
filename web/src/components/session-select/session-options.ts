import { sessionTitle } from '@/utils/session-titles'
import { isAgentRuntimeType, normalizedRuntimeType, normalizedSessionMode } from '@/store/chat-list.utils'
import type { SessionSummary, Workdir } from '@/store/chat/types'
import { type BotAgent, sessionAgentProvider } from '@/utils/bot-agents'
import { externalAgentDisplayName } from '@/utils/external-agents'
import { trimmedText } from '@/utils/records'

export interface SessionMark {
  kind: 'schedule' | 'acp' | 'chat'
  agentId: string
  label: string
}

export type SessionLabels = Record<
  'untitled' | 'recents' | 'unavailableFolder' | 'schedule' | 'agent',
  string
>

export const NO_MARK: SessionMark = { kind: 'chat', agentId: '', label: '' }

export function sessionMark(
  session: SessionSummary,
  labels: SessionLabels,
  agents: readonly BotAgent[],
): SessionMark {
  const runtime = normalizedRuntimeType(session)
  const agentId = sessionAgentProvider(runtime, session, agents)
  if (normalizedSessionMode(session) === 'schedule')
    return { kind: 'schedule', agentId, label: labels.schedule }
  if (!isAgentRuntimeType(runtime)) return NO_MARK
  return { kind: 'acp', agentId, label: externalAgentDisplayName(agentId, labels.agent) }
}

/** The sessions by folder: those outside folders first, then the live folders, then archived and unknown ones. */
export function buildSessionOptions(
  sessions: readonly SessionSummary[],
  workdirs: readonly Pick<Workdir, 'id' | 'name' | 'archived'>[],
  labels: SessionLabels,
  agents: readonly BotAgent[],
) {
  const folderOf = (session: SessionSummary) => trimmedText(session.workdir_id)
  const liveIds = workdirs.filter(({ archived }) => !archived).map(({ id }) => id)
  const groups = new Set(['', ...liveIds, ...sessions.map(folderOf)])
  const hasFolders = sessions.some(folderOf)

  function labelOf(group: string) {
    if (!group) return hasFolders ? labels.recents : ''
    return workdirs.find(({ id }) => id === group)?.name || labels.unavailableFolder
  }

  return [...groups].flatMap((group) => {
    const groupLabel = labelOf(group)
    return sessions
      .filter((session) => folderOf(session) === group)
      .map((session) => {
        const label = sessionTitle(session) || labels.untitled
        const keywords = [label, groupLabel, session.id]
        return {
          value: session.id,
          label,
          group,
          groupLabel,
          keywords,
          meta: sessionMark(session, labels, agents),
        }
      })
  })
}
