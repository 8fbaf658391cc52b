/**
 * What the workbench reads from the chat store, and the few actions that it calls there. It changes the chat's
 * selection in no other way.
 */
import type { DraftViewRequest } from '../chat/external-agent-controller'
import type { DeletedSession, ForkedSession } from '../chat/sessions/session-actions'
import type { BotRecord } from '../chat/types'
import type { DraftPromotion, UserSent } from '../chat/views/views'
import type { SessionSource } from '@/workbench/titles'

/** The latest event of a kind; each one is a new record. */
type Occurrence<Record> = (Record & { readonly seq: number }) | null

export interface WorkbenchChat extends SessionSource {
  readonly currentBotId: string | null
  readonly bots: readonly BotRecord[]
  readonly loadingChats: boolean
  /** Null while the window is on a new chat. */
  readonly sessionId: string | null

  readonly draftPromoted: Occurrence<DraftPromotion>
  readonly userSentInSession: Occurrence<UserSent>
  readonly draftViewRequested: Occurrence<DraftViewRequest>
  readonly forkedSessionRequested: Occurrence<ForkedSession>
  readonly deletedSession: Occurrence<DeletedSession>

  isDeletedSession: (botId: string, sessionId: string) => boolean
  /** The first message that a new chat has on its way. */
  firstSendFor: (target: { botId: string; viewId: string }) => unknown
  /** A composer has sent something that the server doesn't have. */
  hasUnsentInput: (composerScope: string) => boolean
  focusChatView: (viewId: string) => void
  selectSession: (sessionId: string) => unknown
  selectDraft: () => unknown
  applyDraftViewRequest: (request: DraftViewRequest) => unknown
}
