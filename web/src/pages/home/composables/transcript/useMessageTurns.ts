import { computed, proxyRefs, shallowReactive, watch } from 'vue'
import { groupMessageTurns, type MessageTurn } from './message-turns'
import { groupTurnRuns, type TurnRun } from './turn-runs'
import type { ChatPane } from '../useChatPane'
import { provideUserEditDraft } from '../messages/user-edit-draft'

export type MessageTurns = ReturnType<typeof useMessageTurns>

/** The transcript in turns, and the keys under which they are drawn. */
export function useMessageTurns(pane: ChatPane) {
  const turns = computed<readonly MessageTurn[]>((known) => groupMessageTurns(pane.messages, known))
  const shownIds = computed(() => new Set(pane.messages.map(({ id }) => id)))
  /** The key that an edited message passes on to the one that takes its place. */
  const editRenderKeys = shallowReactive(new Map<string, string>())
  const editDraft = provideUserEditDraft(() => pane.target.sessionId)

  watch(
    () => pane.target.sessionId,
    () => editRenderKeys.clear(),
  )

  /** Two messages never share a key: once a failed edit is undone, the old message has its own again. */
  function renderKeyOf(id: string): string {
    const key = editRenderKeys.get(id)
    return key && !shownIds.value.has(key) ? key : id
  }

  return proxyRefs({
    runs: computed<TurnRun[]>((known) => groupTurnRuns(turns.value, renderKeyOf, known)),
    editDraft,
    renderKeyOf,
    passRenderKey: (editedKey: string, replacementId: string) =>
      void editRenderKeys.set(replacementId, editedKey),
    latestUserMessage: () => pane.messages.findLast(({ role }) => role === 'user'),
  })
}
