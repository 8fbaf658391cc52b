/**
 * The message that is being edited in a pane, and what was typed so far. It outlives the drawing of the message, a look
 * at another chat and a restart, and the pane puts an edit back here that did not start.
 */
import { inject, type InjectionKey, provide, type Ref, ref, watch } from 'vue'
import { keepValue, keptValues } from '@/utils/kept-values'
import { openWindowIds, windowId } from '@/utils/window-identity'

const HALF_EDITED = 'half-edited-message:'

interface UserEditDraft {
  turnId: string
  draft: string
  /** It was left some time ago: by now the person may type elsewhere. */
  isFound?: boolean
}
export type UserEditDraftSlot = Ref<UserEditDraft | null>

interface HalfEdited extends UserEditDraft {
  windowId: string
  sessionId: string
}

const userEditDraftKey: InjectionKey<UserEditDraftSlot> = Symbol('user-edit-draft')

const nameOf = ({ windowId, sessionId }: Pick<HalfEdited, 'windowId' | 'sessionId'>) =>
  `${HALF_EDITED}${windowId}:${sessionId}`

/** `sessionId`: the chat that the pane shows. Each has its own edit. */
export function provideUserEditDraft(sessionId: () => string | null): UserEditDraftSlot {
  const slot: UserEditDraftSlot = ref(null)
  provide(userEditDraftKey, slot)

  const asFound = ({ turnId, draft }: HalfEdited): UserEditDraft => ({ turnId, draft, isFound: true })

  async function takeOverFromClosedWindow(id: string, found: readonly HalfEdited[]) {
    const open = await openWindowIds()
    const left = found.find((kept) => !open.has(kept.windowId))
    if (!left || slot.value || sessionId() !== id) return
    slot.value = asFound(left)
    keepValue(nameOf(left), undefined)
  }

  // At once, so that no edit is ever kept for another chat.
  watch(
    sessionId,
    (id) => {
      const found = (keptValues(HALF_EDITED) as HalfEdited[]).filter((kept) => kept.sessionId === id)
      const own = found.find((kept) => kept.windowId === windowId())
      slot.value = own ? asFound(own) : null
      if (id && !own && found.length > 0) void takeOverFromClosedWindow(id, found)
    },
    { immediate: true, flush: 'sync' },
  )
  watch(
    slot,
    (edit) => {
      const id = sessionId()
      if (!id) return
      const kept = { windowId: windowId(), sessionId: id }
      keepValue(nameOf(kept), edit ? { ...edit, ...kept } : undefined)
    },
    { deep: true, flush: 'sync' },
  )
  return slot
}

export const injectUserEditDraft = () => inject(userEditDraftKey, undefined)
