import { readonly, ref, watch } from 'vue'
import { useIsShown } from '@/composables/kept-alive'
import { type ComposerPrefillRequest, useComposerPrefillStore } from '@/store/composer-prefill'

export interface ComposerPrefillConsumerDeps {
  botId: () => string
  active: () => boolean
  writable: () => boolean
  ready: () => boolean
  currentText: () => string
  confirmReplace: () => Promise<boolean>
  apply: (text: string) => void
}

/** Takes offered prompts into the active pane's composer, asking before it replaces the user's own text. */
export function useComposerPrefillConsumer(deps: ComposerPrefillConsumerDeps) {
  const prefill = useComposerPrefillStore()
  const lastPrefilled = ref<string>()

  // A hidden pane keeps the inputs it had last, so it may still call itself active.
  const attached = useIsShown()

  async function land({ text, settle }: ComposerPrefillRequest) {
    const current = deps.currentText()
    const holdsUserText = current.trim() !== '' && current !== text && current !== lastPrefilled.value
    if (holdsUserText && !(await deps.confirmReplace())) {
      settle('cancelled')
      return
    }
    deps.apply(text)
    lastPrefilled.value = text
    settle('applied')
  }

  watch(
    [() => prefill.pending?.id, attached, deps.botId, deps.active, deps.writable, deps.ready],
    () => {
      if (!attached.value || !deps.active() || !deps.writable() || !deps.ready()) return
      const request = prefill.take(deps.botId())
      if (request) void land(request)
    },
    { immediate: true },
  )

  return { lastPrefilled: readonly(lastPrefilled) }
}
