import { inject, onScopeDispose } from 'vue'
import { useRoute } from 'vue-router'
import { KEYBOARD_REGISTRY, useKeyboardCommand } from '@/lib/keyboard-commands'
import { registerWorkbenchCommands } from '@/pages/home/commands/workbench-commands'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

/** What the keyboard and the native menu can do while the workspace is there. */
export function useWorkspaceCommands() {
  const route = useRoute()
  const workbench = useWorkspaceTabsStore()

  const registry = inject(KEYBOARD_REGISTRY, undefined)
  if (registry) onScopeDispose(registerWorkbenchCommands(registry, workbench))

  useKeyboardCommand('toggle-sidebar', () => {
    const hasColumn = !workbench.isMobile && !route.path.startsWith('/settings')
    if (hasColumn) workbench.toggleWorkbench()
    return true
  })
}
