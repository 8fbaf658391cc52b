import { createMessageSend } from './message-send'
import type { ChatSend, ChatSendDeps } from './send-types'
import { createTurnReplacement } from './turn-replacement'

/** Sends, retries and edits messages. The functions never reject: what went wrong is in their result. */
export const createChatSend = (deps: ChatSendDeps): ChatSend => ({
  sendMessage: createMessageSend(deps),
  ...createTurnReplacement(deps),
})
