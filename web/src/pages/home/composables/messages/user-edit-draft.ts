/**
 * The message that is being edited in a pane, and what was typed so far. It outlives the drawing of the message, and the
 * pane puts an edit back here that did not start.
 */
import { inject, type InjectionKey, provide, type Ref, ref } from 'vue'

interface UserEditDraft {
  turnId: string
  draft: string
}
export type UserEditDraftSlot = Ref<UserEditDraft | null>

const userEditDraftKey: InjectionKey<UserEditDraftSlot> = Symbol('user-edit-draft')

export function provideUserEditDraft(): UserEditDraftSlot {
  const slot: UserEditDraftSlot = ref(null)
  provide(userEditDraftKey, slot)
  return slot
}

export const injectUserEditDraft = () => inject(userEditDraftKey, undefined)
