import { computed, onWatcherCleanup, type Ref, shallowRef, watch } from 'vue'
import {
  type Draft,
  type DraftPlace,
  leftDrafts,
  readInputDraft,
  removeDraft,
  saveInputDraft,
} from '@/store/chat/input-drafts'
import type { AgentChoice } from '@/store/chat/types'

export interface ComposerDraftsOptions {
  botId: () => string
  tabId: () => string
  /** Empty for a new chat. */
  sessionId: () => string
  /** The chat takes no messages, so a text that its tab holds is not for it. */
  isReadOnly?: () => boolean
  inputText: Ref<string>
  /** Who was chosen to answer the chat, if it is new. */
  chosenAgent: Ref<AgentChoice>
  /** Whether the draft's own tab is open, and still shows its chat. */
  hasOpenTab: (draft: Draft) => boolean
  /** Opens a tab with a new chat behind the one in front, and returns its id. */
  openDraftBehind: () => string | undefined
}

/** Keeps what is typed for each bot and tab of this window, and for whom, also over a restart. */
export function useComposerDrafts({
  botId,
  tabId,
  sessionId,
  isReadOnly = () => false,
  inputText,
  chosenAgent,
  hasOpenTab,
  openDraftBehind,
}: ComposerDraftsOptions) {
  const inputDraftKey = computed(() => (botId() && tabId() ? `${botId()}:${tabId()}` : ''))
  const place = (): DraftPlace => ({ key: inputDraftKey.value, botId: botId(), sessionId: sessionId() })
  /** Also kept here: when a tab is closed, its chat's view goes before its composer. */
  let agent: AgentChoice
  const save = () => saveInputDraft(place(), { text: inputText.value, agent })

  function restoreAgent(written: AgentChoice) {
    if (written !== undefined && !sessionId()) chosenAgent.value = written
  }

  // Synchronous, so that no text is ever saved under the key of another composer.
  const atOnce = { immediate: true, flush: 'sync' } as const
  watch(
    inputDraftKey,
    (key) => {
      const written = readInputDraft(key)
      inputText.value = written.text
      restoreAgent(written.agent)
    },
    atOnce,
  )
  watch(
    chosenAgent,
    (chosen) => {
      if (chosen === undefined) return
      agent = chosen
      save()
    },
    atOnce,
  )
  watch(inputText, save, { flush: 'sync' })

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
    restoreAgent(draft.agent)
    return true
  }

  /** Gives a new chat of its own to a draft whose tab has the same name in two windows. */
  function moveToOwnTab(draft: Draft) {
    const tab = openDraftBehind()
    if (!tab) return
    saveInputDraft({ ...draft, key: `${draft.botId}:${tab}` }, draft)
    removeDraft(draft)
  }

  watch(
    [inputDraftKey, sessionId, isReadOnly],
    async ([key]) => {
      isLoaded.value = false
      if (!key || isReadOnly()) return
      agent = chosenAgent.value
      save()
      let isShown = true
      onWatcherCleanup(() => (isShown = false))
      const left = await leftDrafts(place())
      if (!isShown) return
      const taken = left.find(adopt)
      if (taken) removeDraft(taken)
      if (!sessionId()) left.filter((draft) => draft !== taken && isOfThisTab(draft)).forEach(moveToOwnTab)
      isLoaded.value = true
    },
    { immediate: true },
  )

  return { inputDraftKey, isLoaded, saveDraft: save }
}
