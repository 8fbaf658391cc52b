import { focusFirstStop, focusOnceDrawn } from '@tavro/ui'
import { inject, onScopeDispose } from 'vue'
import { useRoute } from 'vue-router'
import { KEYBOARD_REGISTRY, useKeyboardCommand } from '@/lib/keyboard-commands'
// oxlint-disable-next-line no-restricted-imports -- The frame of the workspace passes its commands on.
import { registerWorkbenchCommands } from '@/pages/home/commands/workbench-commands'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { isSettingsPath } from '@/utils/paths'

const LISTS = '[data-slot=sidebar-session-row][tabindex="0"], [data-slot=schedule-row], [data-slot=file-tree]'

/** Moves the focus into the list of a sidebar view, past the buttons above it. */
function enterSidebarView(id: string) {
  focusOnceDrawn(() => {
    const view = document.querySelector<HTMLElement>(`[data-sidebar-view="${id}"]`)
    const list = view?.querySelector<HTMLElement>(LISTS)
    list?.focus()
    if (list && document.activeElement === list) return true
    if (focusFirstStop(view?.querySelector('[data-slot=scroll-area-viewport]')) || focusFirstStop(view))
      return true
    // The list is still loading.
    view?.focus()
    return false
  })
}

/** Registers the workspace's commands for the keyboard and the native menu. */
export function useWorkspaceCommands() {
  const route = useRoute()
  const workbench = useWorkspaceTabsStore()

  const registry = inject(KEYBOARD_REGISTRY, undefined)
  if (registry) onScopeDispose(registerWorkbenchCommands(registry, workbench, enterSidebarView))

  useKeyboardCommand('toggle-sidebar', () => {
    const hasColumn = !workbench.isMobile && !isSettingsPath(route.path)
    if (hasColumn) workbench.toggleWorkbench()
    return true
  })
}
