import { computed, onScopeDispose, onWatcherCleanup, type Ref, shallowRef, watch } from 'vue'
import { onPersonForgotten } from '@/lib/auth-session'
import { type Draft, type DraftPlace, offerLeftDrafts, readInputDraft, saveInputDraft } from './input-drafts'

export interface ComposerDraftsOptions {
  botId: () => string
  tabId: () => string
  /** Empty for a new chat. */
  sessionId: () => string
  inputText: Ref<string>
}

/** Keeps what is typed for each bot and tab of this window, also over a restart. */
export function useComposerDrafts({ botId, tabId, sessionId, inputText }: ComposerDraftsOptions) {
  const inputDraftKey = computed(() => (botId() && tabId() ? `${botId()}:${tabId()}` : ''))
  const place = (): DraftPlace => ({ key: inputDraftKey.value, botId: botId(), sessionId: sessionId() })
  const save = () => saveInputDraft(place(), inputText.value)

  // Synchronous, so that no text is ever saved under the key of another composer.
  watch(inputDraftKey, (key) => (inputText.value = readInputDraft(key)), { immediate: true, flush: 'sync' })
  watch(inputText, save, { flush: 'sync' })

  /** The draft that this composer has taken over from a closed window. */
  const adoptedDraft = shallowRef<Draft>()
  function adopt(draft: string, isSameTab: boolean): boolean {
    const held = inputText.value
    // The first message of a new chat is both a draft and an unsent input, and may be back already.
    if (held.trim() === draft.trim()) return true
    if (held && !isSameTab) return false
    inputText.value = held ? `${held}\n\n${draft}` : draft
    return true
  }

  watch(
    [inputDraftKey, sessionId],
    async ([key]) => {
      if (!key) return
      save()
      let isShown = true
      onWatcherCleanup(() => (isShown = false))
      const taken = await offerLeftDrafts(place(), (draft, isSameTab) => isShown && adopt(draft, isSameTab))
      if (taken) adoptedDraft.value = taken
    },
    { immediate: true },
  )

  onScopeDispose(onPersonForgotten(() => (inputText.value = '')))
  return { inputDraftKey, adoptedDraft }
}
