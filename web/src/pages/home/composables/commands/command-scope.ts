import type { CommandScope } from '@/store/chat/types'
import type { Composer } from '../composer/useComposer'
import type { ChatPane } from '../useChatPane'

/** Where the chat store keeps the outcome of this pane's commands. */
export const currentPaneCommandScope = ({ target }: ChatPane, composer: Composer): CommandScope => ({
  botId: target.botId || undefined,
  sessionId: target.sessionId ?? undefined,
  composerScope: composer.scope,
})
