/**
 * A send takes time, and meanwhile its tab may show another chat. These rules decide what its outcome may still touch.
 */
import type { ChatViewTarget } from '@/store/chat/types'
import type { DraftPromotion } from '@/store/chat/views/views'
import { asRecord, trimmedText } from '@/utils/records'

/** The chat and the composer from which a send came, as they were when it began. */
export interface ChatPaneSendContext {
  readonly target: Readonly<ChatViewTarget>
  readonly composerScope: string
}

/** The scope of a composer that has none of its own. */
export const SHARED_COMPOSER_SCOPE = 'chat'

export const captureChatPaneSendContext = (
  { botId, sessionId, viewId }: ChatViewTarget,
  composerScope: string,
): ChatPaneSendContext =>
  Object.freeze({
    target: Object.freeze({ botId, sessionId, viewId }),
    composerScope: composerScope || SHARED_COMPOSER_SCOPE,
  })

export const matchesChatPaneSendContext = (
  context: ChatPaneSendContext,
  { botId, sessionId, viewId }: ChatViewTarget,
  composerScope: string,
): boolean =>
  context.target.botId === botId &&
  context.target.sessionId === sessionId &&
  context.target.viewId === viewId &&
  context.composerScope === (composerScope || SHARED_COMPOSER_SCOPE)

/** Whether a tab still shows the chat of before. A new chat stays the same one when it becomes a session. */
export function isSameChat(
  { botId, viewId, sessionId }: ChatViewTarget,
  before: ChatViewTarget,
  made: DraftPromotion | null,
): boolean {
  const isMade = !before.sessionId && made?.viewId === viewId && made.sessionId === sessionId
  return botId === before.botId && (sessionId === before.sessionId || isMade)
}

/** The model that a sub-agent's session was started with, while the team still has it. */
export function pinnedSubagentModelId(
  sessionType: string | undefined,
  metadata: unknown,
  availableModelIds: readonly string[],
): string {
  const id = trimmedText(asRecord(metadata).model_uuid)
  return sessionType === 'subagent' && availableModelIds.includes(id) ? id : ''
}
