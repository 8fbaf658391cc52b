/** Prompts from elsewhere in a pane's composer: previewed over it, then put into it. */
import { computed, onDeactivated, onScopeDispose, proxyRefs, type Ref, shallowRef } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'
import type { ChatPane } from '../useChatPane'
import { useComposerPrefillConsumer } from './useComposerPrefillConsumer'
import type { ComposerPreview } from './useComposerPreview'

export interface OfferedPromptsDeps {
  pane: ChatPane
  text: Ref<string>
  isAwaitingFirstSend: () => boolean
  focus: () => Promise<void>
}

/** Whatever ends the question, other than a yes, answers it with no: its asker never waits for ever. */
function useReplaceDraftConfirm() {
  const resolveOpen = shallowRef<(isConfirmed: boolean) => void>()
  function answer(isConfirmed: boolean) {
    resolveOpen.value?.(isConfirmed)
    resolveOpen.value = undefined
  }
  const decline = () => answer(false)
  onDeactivated(decline)
  onScopeDispose(decline)
  onScopeDispose(onAuthSessionCleared(decline))

  function ask() {
    decline()
    return new Promise<boolean>((resolve) => (resolveOpen.value = resolve))
  }
  return proxyRefs({ open: computed(() => !!resolveOpen.value), ask, answer })
}

export function useOfferedPrompts({ pane, text, isAwaitingFirstSend, focus }: OfferedPromptsDeps) {
  const replaceDraftConfirm = useReplaceDraftConfirm()
  const { lastPrefilled } = useComposerPrefillConsumer({
    botId: () => pane.botId,
    active: () => pane.isActive,
    writable: () => !pane.composerReadOnly,
    ready: () => !pane.loadingChats,
    currentText: () => text.value,
    // What offered the prompt is gone by now, so the dialog has nothing to give the keyboard back to.
    confirmReplace: () => replaceDraftConfirm.ask().finally(focus),
    apply(prompt) {
      text.value = prompt
      void focus()
    },
  })

  const composerPreview = shallowRef<ComposerPreview | null>(null)
  const composerReplaceable = computed(
    () => pane.isWelcome && !isAwaitingFirstSend() && ['', lastPrefilled.value].includes(text.value),
  )

  return proxyRefs({
    replaceDraftConfirm,
    composerPreview,
    /** The composer of a new chat holds nothing that the user wrote. */
    composerReplaceable,
    composerPreviewShown: computed(() => !!composerPreview.value && composerReplaceable.value),
  })
}
