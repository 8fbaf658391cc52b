/** Prompts that other parts of the page offer: previewed over a pane's composer, then put into it. */
import { computed, onDeactivated, onScopeDispose, proxyRefs, type Ref, shallowRef } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'
import type { ChatPane } from '../useChatPane'
import { useComposerPrefillConsumer } from './useComposerPrefillConsumer'
import type { ComposerPreview } from './useComposerPreview'

export interface OfferedPromptsDeps {
  pane: ChatPane
  text: Ref<string>
  focus: () => Promise<void>
}

/**
 * Asks before the user's text is replaced. Whatever closes the question without a yes counts as a no, so the caller
 * never waits forever.
 */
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

export function useOfferedPrompts({ pane, text, focus }: OfferedPromptsDeps) {
  const replaceDraftConfirm = useReplaceDraftConfirm()
  const { lastPrefilled } = useComposerPrefillConsumer({
    botId: () => pane.botId,
    active: () => pane.isActive,
    writable: () => !pane.composerReadOnly,
    ready: () => !pane.loadingChats,
    currentText: () => text.value,
    // The element that offered the prompt is gone by now, so the dialog can't return the focus to it.
    confirmReplace: () => replaceDraftConfirm.ask().finally(focus),
    apply(prompt) {
      text.value = prompt
      void focus()
    },
  })

  const composerPreview = shallowRef<ComposerPreview | null>(null)
  const composerReplaceable = computed(
    () => pane.isWelcome && !pane.firstSend && ['', lastPrefilled.value].includes(text.value),
  )

  return proxyRefs({
    replaceDraftConfirm,
    composerPreview,
    /** The composer of a new chat holds nothing that the user wrote. */
    composerReplaceable,
    composerPreviewShown: computed(() => !!composerPreview.value && composerReplaceable.value),
  })
}
