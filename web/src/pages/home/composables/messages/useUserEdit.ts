import { computed, ref, watch } from 'vue'
import { injectUserEditDraft } from './user-edit-draft'

interface UserEditOptions {
  turnId: () => string | undefined
  /** The pane lets this message be changed. */
  canEdit: () => boolean
  save: (turnId: string, text: string) => void
}

/** Changes a message in its place. What was typed is kept in the pane's slot, since the message may be drawn anew. */
export function useUserEdit({ turnId, canEdit, save }: UserEditOptions) {
  const slot = injectUserEditDraft()
  /** What the editor holds; null while it is closed. */
  const draft = ref<string | null>(null)
  const canSubmitEdit = computed(() => canEdit() && !!draft.value?.trim())

  function openEditor(text: string) {
    draft.value = text
  }
  function cancelEdit() {
    draft.value = null
  }
  function submitEdit() {
    const id = turnId()
    const text = draft.value?.trim()
    if (!canSubmitEdit.value || !id || !text) return
    // Closed before saving, since the pane may return the text to the editor.
    cancelEdit()
    save(id, text)
  }

  function remember(text: string | null) {
    const id = turnId()
    if (!slot || !id) return
    const isOurs = slot.value?.turnId === id
    if (text === null) {
      if (isOurs) slot.value = null
    } else if (isOurs) {
      slot.value!.draft = text
    } else {
      slot.value = { turnId: id, draft: text }
    }
  }
  // Synchronous, since the pane may read the slot as soon as it is told to save.
  watch(draft, remember, { flush: 'sync' })
  watch(
    () => slot?.value,
    (kept) => {
      if (kept && draft.value === null && kept.turnId === turnId()) openEditor(kept.draft)
    },
    { immediate: true, flush: 'sync' },
  )

  /** The editor opens by itself, and leaves the focus where it is. */
  const isFoundEdit = computed(() => slot?.value?.turnId === turnId() && slot?.value?.isFound === true)

  return { draft, isFoundEdit, canSubmitEdit, openEditor, cancelEdit, submitEdit }
}
