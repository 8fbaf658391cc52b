import { enterActiveTab } from '@/composables/enter-active-tab'
import type { AppKeyboardCommand, KeyboardCommandRegistry } from '@/lib/keyboard-commands'
import type { SidebarView, useWorkspaceTabsStore } from '@/store/workspace-tabs'

/** Commands that other parts of the page handle: its frame, the sidebar, the open file and the lightbox. */
type AnsweredElsewhere =
  | 'open-settings'
  | 'toggle-sidebar'
  | 'save-active-file'
  | 'close-current-workspace-tab'
  | `${string}media-lightbox${string}`

/** Registers the workbench's commands for the keyboard and the native menu. Returns a function that withdraws them. */
export function registerWorkbenchCommands(
  registry: Pick<KeyboardCommandRegistry, 'register'>,
  workbench: ReturnType<typeof useWorkspaceTabsStore>,
  enterSidebarView: (view: SidebarView) => void = () => {},
): () => void {
  function show(view: SidebarView) {
    workbench.selectSidebarView(view)
    if (workbench.isMobile) workbench.openMobileNav()
    if (workbench.sidebarView === view) enterSidebarView(view)
  }
  const split = (direction: 'right' | 'below') =>
    workbench.activeGroupId && workbench.splitGroup(workbench.activeGroupId, direction)
  const thenEnter = (act: () => unknown) => () => {
    act()
    enterActiveTab()
  }

  const actions: Record<Exclude<AppKeyboardCommand, AnsweredElsewhere>, () => unknown> = {
    'new-chat-session'() {
      workbench.openDraftChat({ groupId: workbench.activeGroupId })
      workbench.requestChatInputFocus()
    },
    'focus-chat-input': () => workbench.requestChatInputFocus(),
    'show-sessions': () => show('sessions'),
    'show-files': () => show('files'),
    'show-schedule': () => show('schedule'),
    // The compact window has no place for the marketplace.
    'show-zindra': () => workbench.isMobile || show('zindra'),
    'next-workspace-tab': thenEnter(() => workbench.focusAdjacentTab(1)),
    'previous-workspace-tab': thenEnter(() => workbench.focusAdjacentTab(-1)),
    'split-workspace-right': thenEnter(() => split('right')),
    'split-workspace-below': thenEnter(() => split('below')),
    'new-terminal': thenEnter(() => workbench.openTerminal()),
    'new-browser': thenEnter(() => workbench.openBrowser()),
  }

  const withdrawals = Object.entries(actions).map(([command, act]) =>
    registry.register(command as AppKeyboardCommand, () => {
      act()
      return true // even if nothing happened: no other handler should act on the key
    }),
  )
  return () => withdrawals.forEach((withdraw) => withdraw())
}
