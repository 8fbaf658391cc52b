import type { Ref } from 'vue'
import type { CommandEventRegistry } from '../send/command-events'
import { trimmedText } from '@/utils/records'
import type { FrontChat } from '../front-chat'
import type { RuntimeAbortController } from '../runtime/runtime-abort'
import type { SessionList } from './session-list'
import { createSignal } from '../signal'
import type { TranscriptController } from '../transcript/transcript'
import type {
  ChatViewTargetInput,
  ReportApiError,
  SessionSummary,
  Signal,
  UITurn,
  UnreadSessions,
  UserScopeGeneration,
} from '../types'
import { type ChatViews, UNBOUND_BOT_ID } from '../views/views'
import { failureMessage } from '../messages'

export interface DeletedSession {
  id: string
  botId: string
  /** The composer that returns to an empty draft, instead of its tab being closed. */
  composerScope?: string
  /** Nobody deleted it here: all its tabs go on as new chats. */
  isGoneElsewhere?: boolean
}

export interface ForkedSession {
  botId: string
  viewId: string
  expectedSessionId: string
  sessionId: string
  title: string
  explicitSelection: true
  activate: boolean
}

export interface SessionActionsDeps
  extends
    Pick<FrontChat, 'currentBotId' | 'sessionId' | 'showNewChat'>,
    Pick<ChatViews, 'normalizeTarget' | 'isFocusedTarget' | 'chatView' | 'isChatViewStreaming'>,
    Pick<
      SessionList,
      | 'markSessionDeleted'
      | 'removeSessionFromList'
      | 'patchSessionInList'
      | 'upsertSession'
      | 'rememberSession'
    >,
    Pick<CommandEventRegistry, 'rescopeSessionCommandEventToComposer'> {
  focusedViewId: Readonly<Ref<string>>
  userScopeGeneration: UserScopeGeneration
  chatReadOnlyFor: (target?: ChatViewTargetInput) => boolean
  chatCanForkFor: (target?: ChatViewTargetInput) => boolean
  abort: RuntimeAbortController['abort']
  stopSessionRuntime: (botId: string, sessionId: string) => void
  clearACPRuntimeStatus: (botId: string, sessionId: string) => void
  /** `isReplaced`: what was written there waits for the new chat in its place. */
  removeSessionView: (botId: string, sessionId: string, isReplaced: boolean) => void
  pruneViews: () => void
  clearHistoryView: TranscriptController['clearHistoryView']
  refreshSessionsList: (botId: string) => Promise<void>
  fetchSessionWindow: (botId: string, sessionId: string) => Promise<UITurn[]>
  replaceSessionHistory: (botId: string, sessionId: string, turns: readonly UITurn[]) => void
  deleteSession: (botId: string, sessionId: string) => Promise<void>
  updateSessionTitle: (botId: string, sessionId: string, title: string) => Promise<SessionSummary>
  forkSessionFromTurn: (
    botId: string,
    sessionId: string,
    turnId: string,
    options?: { title?: string },
  ) => Promise<SessionSummary>
  unread: Pick<UnreadSessions, 'remove'>
  forkFailedMessage: () => string
  reportApiError: ReportApiError
}

/** What people do to whole sessions. */
export interface SessionActions {
  removeSession: (sessionId: string) => Promise<void>
  removeSessions: (sessionIds: readonly string[]) => Promise<{ failed: string[]; error?: unknown }>
  /** For a session that the server no longer has: a new chat takes its place. */
  forgetSession: (botId: string, sessionId: string) => void
  renameSession: (sessionId: string, title: string) => Promise<SessionSummary>
  forkTurn: (turnId: string, options?: { title?: string; target?: ChatViewTargetInput }) => Promise<boolean>
  /** Takes back the session that a failed first message left behind. */
  cleanupFailedDeferredSession: (
    botId: string,
    sessionId: string,
    fallbackComposerScope?: string,
  ) => Promise<void>
  readonly deletedSession: Signal<DeletedSession>
  readonly forkedSessionRequested: Signal<ForkedSession>
  reset: () => void
}

export function createSessionActions(deps: SessionActionsDeps): SessionActions {
  const { currentBotId, sessionId, userScopeGeneration, chatView } = deps
  const deletedSession = createSignal<DeletedSession>()
  const forkedSession = createSignal<ForkedSession>()
  const runningForks = new Set<string>()

  function selectedBot(): string {
    const botId = trimmedText(currentBotId.value)
    if (!botId) throw new Error(failureMessage('botNotSelected'))
    return botId
  }

  const abortSession = (botId: string, id: string) =>
    deps.abort({ botId, sessionId: id, viewId: deps.focusedViewId.value })

  /** Removes the session from whatever knows it. The screen goes to an empty draft when it was selected. */
  function dropSession(deleted: DeletedSession, isReplaced = false, draftIntent = false) {
    const { botId, id } = deleted
    deps.unread.remove(id)
    deps.markSessionDeleted(botId, id)
    deletedSession.raise(deleted)
    deps.clearACPRuntimeStatus(botId, id)
    deps.stopSessionRuntime(botId, id)
    deps.removeSessionView(botId, id, isReplaced)
    if (trimmedText(currentBotId.value) !== botId) return
    deps.removeSessionFromList(id)
    if (trimmedText(sessionId.value) !== id) return
    deps.showNewChat({ draftIntent })
    deps.clearHistoryView()
  }

  async function removeSession(session: string) {
    const id = session.trim()
    if (!id) return
    const botId = selectedBot()
    abortSession(botId, id)
    await deps.deleteSession(botId, id)
    dropSession({ botId, id })
  }

  async function removeSessions(sessions: readonly string[]) {
    const botId = selectedBot()
    const selected = trimmedText(sessionId.value)
    const ids = new Set(sessions.map((id) => id.trim()).filter(Boolean))
    // The open one goes last, so that the screen changes once.
    if (ids.delete(selected)) ids.add(selected)
    const failed: string[] = []
    let error: unknown
    for (const id of ids) {
      if (trimmedText(currentBotId.value) !== botId) break
      try {
        await removeSession(id)
      } catch (failure) {
        if (failed.length === 0) error = failure
        failed.push(id)
      }
    }
    return { failed, error }
  }

  async function renameSession(session: string, newTitle: string) {
    const [id, title] = [session.trim(), newTitle.trim()]
    if (!id) throw new Error(failureMessage('sessionNotSelected'))
    const renamed = await deps.updateSessionTitle(selectedBot(), id, title)
    const { updated_at } = renamed
    deps.patchSessionInList(id, { title: renamed.title || title, ...(updated_at && { updated_at }) })
    return renamed
  }

  async function forkTurn(turnId: string, options: { title?: string; target?: ChatViewTargetInput } = {}) {
    const target = deps.normalizeTarget(options.target)
    const { botId, viewId, sessionId: source } = target
    const turn = turnId.trim()
    if (botId === UNBOUND_BOT_ID || !source || !turn) return false
    if (deps.chatReadOnlyFor(target) || !deps.chatCanForkFor(target)) return false
    if (deps.isChatViewStreaming(target) || chatView(target).transcript.loadingMessages.value) return false
    const key = `${botId}:${source}:${turn}`
    if (runningForks.has(key)) return false

    const isSameUser = userScopeGeneration.begin()
    const hasMovedOn = () => !isSameUser() || trimmedText(currentBotId.value) !== botId
    const activate = deps.isFocusedTarget(target)
    runningForks.add(key)
    try {
      const fork = await deps.forkSessionFromTurn(botId, source, turn, { title: options.title })
      if (hasMovedOn()) return true
      deps.upsertSession(fork)
      deps.rememberSession(fork)
      void deps.refreshSessionsList(botId)
      // The fork is made: without its turns it opens all the same, and reads them itself.
      const turns = await deps.fetchSessionWindow(botId, fork.id).catch(() => undefined)
      if (hasMovedOn()) return true
      if (turns) {
        deps.replaceSessionHistory(botId, fork.id, turns)
        chatView({ ...target, sessionId: fork.id }).clientBorn = true
      }
      forkedSession.raise({
        botId,
        viewId,
        expectedSessionId: source,
        sessionId: fork.id,
        title: trimmedText(fork.title) || trimmedText(options.title),
        explicitSelection: true,
        activate,
      })
      deps.pruneViews()
      return true
    } catch (failure) {
      if (isSameUser()) deps.reportApiError(failure, deps.forkFailedMessage())
      return false
    } finally {
      if (isSameUser()) runningForks.delete(key)
    }
  }

  async function cleanupFailedDeferredSession(bot: string, session: string, fallbackComposerScope = '') {
    const [botId, id] = [bot.trim(), session.trim()]
    if (!botId || !id) return
    const composerScope = deps.rescopeSessionCommandEventToComposer(botId, id) || fallbackComposerScope.trim()
    abortSession(botId, id)
    dropSession({ botId, id, ...(composerScope && { composerScope }) }, true, true)
    await deps.deleteSession(botId, id).catch(() => {})
  }

  return {
    removeSession,
    removeSessions,
    forgetSession: (botId, id) => dropSession({ botId, id, isGoneElsewhere: true }, true),
    renameSession,
    forkTurn,
    cleanupFailedDeferredSession,
    deletedSession: deletedSession.signal,
    forkedSessionRequested: forkedSession.signal,
    reset() {
      deletedSession.clear()
      forkedSession.clear()
      runningForks.clear()
    },
  }
}
