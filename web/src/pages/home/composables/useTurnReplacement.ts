/** Replaces the latest turn: asks for another reply, or sends the message with another text. */
import { computed, onScopeDispose, proxyRefs } from 'vue'
import { useChatStore } from '@/store/chat-list'
import { hasUserTurnForAssistant, isUserInLatestTurn } from '@/store/chat/transcript/transcript-queries'
import type { ChatMessage, ChatViewTarget, SendMessageResult } from '@/store/chat/types'
import type { ChatPane } from './useChatPane'
import type { ChatScroll } from './transcript/useChatScroll'
import type { CaptureSendChoices } from './composer/send-choices'
import type { Composer } from './composer/useComposer'
import type { MessageTurns } from './transcript/useMessageTurns'

export type TurnReplacement = ReturnType<typeof useTurnReplacement>

/**
 * A turn can be replaced only by way of a message that is neither streaming nor optimistic.
 */
const isSettled = ({ streaming, __optimistic }: ChatMessage) => !streaming && !__optimistic
/**
 * A failure during the stream counts as begun: the new turn exists, so neither the scroll position
 * nor the draft is taken back.
 */
const hasBegun = ({ ok, stage }: SendMessageResult) => ok || stage === 'stream'

export interface TurnReplacementDeps {
  pane: ChatPane
  transcript: MessageTurns
  composer: Composer
  scroll: ChatScroll
  captureChoices: CaptureSendChoices
  /** The agent, its configuration or its mode is being changed. */
  isConfigPending: () => boolean
}

export function useTurnReplacement(deps: TurnReplacementDeps) {
  const { pane, transcript, composer, scroll, captureChoices, isConfigPending } = deps
  const chat = useChatStore()

  // After disposal no chat counts as showing, so a late failure is left with the store and not
  // written to a composer that is gone.
  let isOpen = true
  onScopeDispose(() => (isOpen = false))

  const mayReplace = computed(
    () => !pane.streaming && !pane.loadingMessages && !pane.readOnly && pane.runtimeType === 'model',
  )
  const retryableTurnId = computed(() => {
    if (!mayReplace.value) return ''
    // Looks at the last settled reply alone. If that one answers no user turn, the id is empty,
    // and no older reply is offered instead.
    const reply = pane.messages.findLast((each) => each.role === 'assistant' && isSettled(each))
    const isAnswer = reply?.role === 'assistant' && hasUserTurnForAssistant(pane.messages, reply)
    return (isAnswer && reply.turnId?.trim()) || ''
  })
  const editableTurnId = computed(() => {
    if (!mayReplace.value) return ''
    const prompt = pane.messages.findLast((each) => each.role === 'user' && isSettled(each))
    const isLatest = prompt?.role === 'user' && isUserInLatestTurn(pane.messages, prompt)
    return (isLatest && prompt.turnId?.trim()) || ''
  })

  // Bot and session must both match, as either may change while a request runs.
  const isShowing = ({ botId, sessionId }: ChatViewTarget) =>
    isOpen && chat.currentBotId === botId && pane.target.sessionId === sessionId

  /** Shows a failure in its own chat. When the pane shows another one, it waits there, unless the reply tells of it. */
  function showFailure(result: SendMessageResult, target: ChatViewTarget, composerScope: string) {
    const { ok, stage, error, isInputRemembered, requestId, traceId } = result
    if (ok || !error || isInputRemembered) return
    if (isShowing(target)) return composer.setErrorMessage(result, error)
    // A failure during the stream is told by the reply itself, so nothing is kept for later.
    if (stage === 'stream') return
    const { botId, sessionId } = target
    chat.rememberUnsentInput({
      botId,
      sessionId: sessionId ?? '',
      composerScope,
      error,
      requestId,
      traceId,
      restoreInput: '',
    })
  }

  async function retry(turnId: string) {
    if (isConfigPending()) return
    // Target and composer scope are read before the wait. Afterwards the pane may show another
    // chat, and the failure would be filed under the wrong one.
    const { target } = pane
    const { scope } = composer
    composer.clearError()
    const choices = captureChoices('replacement')
    // Must be read before the store is called, which can change the messages before its promise
    // settles. If the last id was "b" and is "a" right after the call, the retry was accepted, and
    // the prompt gets pinned.
    const lastId = pane.messages.at(-1)?.id
    const outcome = chat.retryLatestAssistant(turnId, { ...choices.options, target })
    // The old reply has gone already, if the retry was accepted.
    const prompt = transcript.latestUserMessage()
    const isAccepted = pane.messages.at(-1)?.id !== lastId
    const rollBackScroll = isAccepted && prompt ? scroll.pinAfterRetry(prompt.id) : undefined
    const result = await outcome
    choices.finish(result)
    // Undoes the pinning when no new reply came about. Without an accepted retry there is nothing
    // to undo.
    if (!hasBegun(result)) rollBackScroll?.()
    showFailure(result, target, scope)
  }

  async function edit(turnId: string, text: string) {
    const { target } = pane
    const { scope } = composer
    if (isConfigPending()) {
      // Unlike a retry, an edit carries text that would be lost, so it goes back into the editor
      // until the change is over.
      transcript.editDraft = { turnId, draft: text }
      return
    }
    composer.clearError()
    const choices = captureChoices('replacement')
    // Read before the call, because the store may swap the prompt for a new one at once. A
    // different id after the call shows that it did.
    const edited = transcript.latestUserMessage()
    const outcome = chat.editLatestUser(turnId, text, {
      ...choices.options,
      target,
      reopenEditor() {
        // False tells the store that the editor was not reopened, because the pane has left this
        // chat or is gone.
        if (!isShowing(target)) return false
        // After a slow refusal the person may type the next message, or elsewhere. That must not end up in this one.
        transcript.editDraft = { turnId, draft: text, isFound: composer.text !== '' || !pane.isActive }
        return true
      },
    })
    const replacement = transcript.latestUserMessage()
    let rollBackScroll: (() => void) | undefined
    if (edited && replacement && edited.id !== replacement.id) {
      // The new prompt takes over the old one's render key, so the list can treat both as the same
      // item. This has to happen before the wait, while the swap is fresh.
      transcript.passRenderKey(transcript.renderKeyOf(edited.id), replacement.id)
      rollBackScroll = scroll.pinAfterEdit(edited.id, replacement.id)
    }
    const result = await outcome
    choices.finish(result)
    // An outcome with neither an error nor text to restore gives no other sign of the refusal, so
    // the draft is set here. Other refusals are left to `reopenEditor` and `showFailure`.
    if (!hasBegun(result)) {
      rollBackScroll?.()
      // The store has refused the edit at once, so the editor gets its text back.
      if (result.restoreInput === undefined && result.error === undefined)
        transcript.editDraft = { turnId, draft: text }
    }
    showFailure(result, target, scope)
  }

  return proxyRefs({ retryableTurnId, editableTurnId, retry, edit })
}
