import { useEventListener } from '@vueuse/core'
import { nextTick, type Ref, watch } from 'vue'
import { activeKeyboardDialog } from '@/lib/keyboard-gate'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

/**
 * When the keyboard changes or closes the tab that it was in, the focus follows to the tab that is active afterwards:
 * into the composer of a chat, else onto the tab itself. A field of the tab that was left has no claim to it.
 */
export function useTabFocus(root: Readonly<Ref<HTMLElement | null>>) {
  const workbench = useWorkspaceTabsStore()

  /** The pointer puts the focus where it presses. */
  let isPointing = false
  useEventListener(document, 'pointerdown', () => (isPointing = true), { capture: true })
  useEventListener(window, 'keydown', () => (isPointing = false), { capture: true })

  function isLeftBehind(): boolean {
    const focused = document.activeElement
    if (!focused || focused === document.body) return true
    // A closed tab stays in the strip while it fades.
    const tabId = focused.closest<HTMLElement>('[data-workbench-tab-id]')?.dataset.workbenchTabId
    if (tabId) return !workbench.workbench.tabs[tabId]
    const pane = focused.closest<HTMLElement>('[data-workbench-panel-id]')
    return !!pane && pane.dataset.workbenchPanelId !== workbench.activeId
  }

  watch([() => workbench.activeId, () => Object.keys(workbench.workbench.tabs).length], async () => {
    if (isPointing || !root.value?.contains(document.activeElement)) return
    await nextTick()
    const tab = workbench.activeId ? workbench.workbench.tabs[workbench.activeId] : undefined
    if (!tab || !isLeftBehind() || activeKeyboardDialog()) return
    // Also for a chat: one that can only be read has no composer.
    root.value
      ?.querySelector<HTMLElement>(`[data-workbench-tab-id="${CSS.escape(tab.id)}"] [role="tab"]`)
      ?.focus({ preventScroll: true })
    if (tab.target.kind === 'chat') workbench.requestChatInputFocus()
  })
}
