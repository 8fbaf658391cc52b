import { createMessageSend } from './message-send'
import type { ChatSend, ChatSendDeps } from './send-types'
import { createTurnReplacement } from './turn-replacement'

/** None of these ever fails: what went wrong is in the result. */
export const createChatSend = (deps: ChatSendDeps): ChatSend => ({
  sendMessage: createMessageSend(deps),
  ...createTurnReplacement(deps),
})
