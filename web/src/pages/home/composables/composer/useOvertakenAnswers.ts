import { watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useChatStore } from '@/store/chat-list'
import { waitsForAnswer, waitsForApproval } from '../tool-calls/waiting-tool-calls'
import type { ChatPane } from '../useChatPane'
import { forgetQuestionDrafts, typedAnswers } from './question-drafts'

/**
 * Gives a half-typed answer to the composer when its request is closed: a colleague was faster, or the run has ended.
 * Returns how to give it any other text whose field has closed.
 */
export function useOvertakenAnswers(pane: ChatPane, composerScope: () => string) {
  const { t } = useI18n()
  const chat = useChatStore()

  /** Why the request can't be answered any more. Undefined while it can, or if it is not in this chat. */
  function reasonFor(requestId: string) {
    for (const message of pane.messages) {
      for (const block of message.role === 'assistant' ? message.messages : []) {
        if (block.type !== 'tool' || waitsForAnswer(block) || waitsForApproval(block)) continue
        if (block.userInput?.user_input_id === requestId) return t('errors.user_input.expired')
        if (block.approval?.approval_id === requestId) return t('errors.tool_approval.expired')
      }
    }
    return undefined
  }

  function giveBack(text: string, error: string) {
    const { botId, sessionId } = pane.target
    const place = { botId, sessionId: sessionId ?? '', composerScope: composerScope() }
    chat.rememberUnsentInput({ ...place, restoreInput: text, isHalfWritten: true, error })
  }

  watch(
    () => [pane.messages, pane.approvals, pane.question],
    () => {
      for (const { requestId, text } of typedAnswers()) {
        const error = reasonFor(requestId)
        if (!error) continue
        forgetQuestionDrafts(requestId)
        giveBack(text, error)
      }
    },
    { immediate: true },
  )
  return giveBack
}
