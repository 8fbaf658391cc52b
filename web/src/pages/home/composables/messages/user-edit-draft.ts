/**
 * The message that is being edited in a pane, and what was typed so far. It outlives the drawing of the message and a
 * look at another chat, and the pane puts an edit back here that did not start.
 */
import { inject, type InjectionKey, provide, type Ref, ref, watch } from 'vue'

interface UserEditDraft {
  turnId: string
  draft: string
  /** It was left some time ago: by now the person may type elsewhere. */
  isFound?: boolean
}
export type UserEditDraftSlot = Ref<UserEditDraft | null>

const userEditDraftKey: InjectionKey<UserEditDraftSlot> = Symbol('user-edit-draft')

/** The edits under way, by chat. */
const edits = new Map<string, UserEditDraft>()

/** `sessionId`: the chat that the pane shows. Each has its own edit. */
export function provideUserEditDraft(sessionId: () => string | null): UserEditDraftSlot {
  const slot: UserEditDraftSlot = ref(null)
  provide(userEditDraftKey, slot)

  // At once, so that no edit is ever kept for another chat.
  watch(
    sessionId,
    (id) => {
      const left = edits.get(id ?? '')
      slot.value = left ? { ...left, isFound: true } : null
    },
    { immediate: true, flush: 'sync' },
  )
  watch(
    slot,
    (edit) => {
      const id = sessionId()
      if (id && edit) edits.set(id, { ...edit })
      else if (id) edits.delete(id)
    },
    { deep: true, flush: 'sync' },
  )
  return slot
}

export const injectUserEditDraft = () => inject(userEditDraftKey, undefined)
