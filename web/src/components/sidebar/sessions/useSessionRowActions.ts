/*
 * Connects the gestures on a row with what they do: opening goes to the workspace tabs, renaming
 * and deleting to the dialogs.
 */
import type { Ref } from 'vue'
import type { SessionSummary } from '@/store/chat/types'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

type SessionAction = (session: SessionSummary) => void
export type SessionRowActions = Record<'select' | 'openNewTab' | 'rename' | 'delete', SessionAction>

/** The handlers for the gestures on a section's rows. */
export function useSessionRowActions(
  dialogs: Readonly<Ref<{ openRename: SessionAction; openDelete: SessionAction } | null>>,
  afterOpening?: () => void,
): SessionRowActions {
  const workbench = useWorkspaceTabsStore()
  return {
    select({ id, title }) {
      workbench.openSessionChat({ sessionId: id, title })
      // Runs after both ways of opening, but not for the dialogs.
      afterOpening?.()
    },
    openNewTab({ id, title }) {
      workbench.openSessionChatPinned({ sessionId: id, title })
      afterOpening?.()
    },
    // The ref is read at each call, so handlers may be made before the dialogs are mounted; while
    // it is null, nothing happens.
    rename: (session) => dialogs.value?.openRename(session),
    delete: (session) => dialogs.value?.openDelete(session),
  }
}
