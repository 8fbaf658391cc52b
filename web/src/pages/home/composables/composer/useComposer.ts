/** The text of a pane's composer, and what went wrong with it last. */
import { computed, nextTick, proxyRefs, ref, shallowRef, watch } from 'vue'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { useChatStore } from '@/store/chat-list'
import type { RequestedSkill } from '@/store/chat/types'
import { SHARED_COMPOSER_SCOPE } from '../../components/chat-pane-send'
import type { ChatPane } from '../useChatPane'
import { readInputDraft, saveInputDraft, useComposerDrafts } from './useComposerDrafts'
import { useOfferedPrompts } from './useOfferedPrompts'

export type Composer = ReturnType<typeof useComposer>

/** The lost text before what was typed since, so that nothing of either is gone. */
export function withTextGivenBack(lost: string, typed: string): string {
  // The first message of a new chat stays in the composer until it is on screen.
  if (typed.trim() === lost.trim()) return typed
  return typed.trim() ? `${lost}\n\n${typed}` : lost
}

export function useComposer({ pane }: { pane: ChatPane }) {
  const chat = useChatStore()
  const text = ref('')
  /** The skills that the next message asks for. */
  const skills = shallowRef<RequestedSkill[]>([])
  const field = shallowRef<HTMLTextAreaElement | null>(null)
  const { inputDraftKey } = useComposerDrafts({
    botId: () => pane.botId,
    tabId: () => pane.target.viewId,
    inputText: text,
  })
  const scope = computed(() => inputDraftKey.value || SHARED_COMPOSER_SCOPE)
  const { error, setError, setErrorMessage, message } = useApiErrorState()
  /** The first message of a new chat has left, and is not on screen yet. */
  const isStartingDraft = ref(false)
  const isAwaitingFirstSend = computed(
    () => isStartingDraft.value || (!!pane.firstSend && !pane.firstSend.revealed),
  )

  /** Moves the keyboard into the text field, once pending changes are drawn. */
  async function focus() {
    await nextTick()
    field.value?.focus()
  }

  /** Puts a text back that could not be sent. Its composer may show another chat by now, or none. */
  function giveBack(composerScope: string, lost: string) {
    if (composerScope === scope.value) text.value = withTextGivenBack(lost, text.value)
    else saveInputDraft(composerScope, withTextGivenBack(lost, readInputDraft(composerScope)))
  }

  // What the store remembers comes back to the first pane that shows its chat again.
  watch(
    [() => chat.startupSendFailureFor(pane.target, scope.value), () => pane.target, () => pane.isVisible],
    ([failure]) => {
      if (!failure || !pane.isVisible || failure.botId !== pane.botId) return
      const belongsHere = !failure.composerScope || failure.composerScope === scope.value
      if (!belongsHere || failure.sessionId !== (pane.target.sessionId ?? '')) return
      chat.clearStartupSendFailure(failure.id)
      giveBack(scope.value, failure.restoreInput)
      if (failure.error) setErrorMessage(failure, failure.error)
    },
    { immediate: true },
  )

  return proxyRefs({
    text,
    skills,
    field,
    focus,
    prompts: useOfferedPrompts({ pane, text, focus, isAwaitingFirstSend: () => isAwaitingFirstSend.value }),
    scope,
    error,
    setError,
    errorMessage: message,
    setErrorMessage,
    clearError() {
      message.value = ''
    },
    isStartingDraft,
    isAwaitingFirstSend,
    giveBack,
    /** Takes a sent text out of its composer, unless something else stands there by now. */
    takeOut(composerScope: string, sent: string) {
      if (composerScope !== scope.value) {
        if (readInputDraft(composerScope).trim() === sent.trim()) saveInputDraft(composerScope, '')
      } else if (text.value.trim() === sent.trim()) text.value = ''
    },
  })
}
