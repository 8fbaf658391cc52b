import { computed, onWatcherCleanup, type Ref, shallowRef, watch } from 'vue'
import {
  type Draft,
  type DraftPlace,
  leftDrafts,
  readInputDraft,
  removeDraft,
  saveInputDraft,
} from '@/store/chat/input-drafts'
import { takeOverChoices } from './kept-choices'

export interface ComposerDraftsOptions {
  botId: () => string
  tabId: () => string
  /** Empty for a new chat. */
  sessionId: () => string
  /** The chat takes no messages, so a text that its tab holds is not for it. */
  isReadOnly?: () => boolean
  inputText: Ref<string>
  /** Whether the draft's own tab is open, and still shows its chat. */
  hasOpenTab: (draft: Draft) => boolean
  /** Opens a tab with a new chat behind the one in front, and returns its id. */
  openDraftBehind: () => string | undefined
}

/** Keeps what is typed for each bot and tab of this window, also over a restart. */
export function useComposerDrafts({
  botId,
  tabId,
  sessionId,
  isReadOnly = () => false,
  inputText,
  hasOpenTab,
  openDraftBehind,
}: ComposerDraftsOptions) {
  const inputDraftKey = computed(() => (botId() && tabId() ? `${botId()}:${tabId()}` : ''))
  const place = (): DraftPlace => ({ key: inputDraftKey.value, botId: botId(), sessionId: sessionId() })
  const save = () => saveInputDraft(place(), inputText.value)

  // Synchronous, so that no text is ever saved under the key of another composer.
  watch(inputDraftKey, (key) => (inputText.value = readInputDraft(key)), { immediate: true, flush: 'sync' })
  watch(inputText, save, { flush: 'sync' })

  /** The draft that this composer has taken over from a closed window or tab. */
  const adoptedDraft = shallowRef<Draft>()
  /** Nothing that was left for this composer is still to come. */
  const isLoaded = shallowRef(false)
  const isOfThisTab = (draft: Draft) => draft.key === inputDraftKey.value

  function adopt(draft: Draft): boolean {
    if (!isOfThisTab(draft) && hasOpenTab(draft)) return false
    const [held, { text }] = [inputText.value, draft]
    // What two windows wrote for a new chat are two messages.
    const belongsTogether = isOfThisTab(draft) && sessionId() !== ''
    if (held && !belongsTogether) return false
    inputText.value = held ? `${held}\n\n${text}` : text
    return true
  }

  /** Gives a new chat of its own to a draft whose tab has the same name in two windows. */
  function moveToOwnTab(draft: Draft) {
    const tab = openDraftBehind()
    if (!tab) return
    const key = `${draft.botId}:${tab}`
    saveInputDraft({ ...draft, key }, draft.text)
    takeOverChoices(key, draft)
    removeDraft(draft)
  }

  watch(
    [inputDraftKey, sessionId, isReadOnly],
    async ([key]) => {
      isLoaded.value = false
      if (!key || isReadOnly()) return
      save()
      let isShown = true
      onWatcherCleanup(() => (isShown = false))
      const left = await leftDrafts(place())
      if (!isShown) return
      const taken = left.find(adopt)
      if (taken) {
        removeDraft(taken)
        adoptedDraft.value = taken
      }
      if (!sessionId()) left.filter((draft) => draft !== taken && isOfThisTab(draft)).forEach(moveToOwnTab)
      isLoaded.value = true
    },
    { immediate: true },
  )

  return { inputDraftKey, adoptedDraft, isLoaded, saveDraft: save }
}
