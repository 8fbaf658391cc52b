/*
 * Builds the entries of a menu for opening tabs, and drops those that the bot or the workspace
 * doesn't allow at the moment. The list is computed, so it follows the reactive state that these
 * checks read. Texts are translation keys, for the menu to translate.
 */
import { MessageSquare } from '@lucide/vue'
import { BrowserIcon, ComputerIcon, TerminalIcon, withUiStroke } from '@tavro/ui'
import { computed } from 'vue'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'

const ChatIcon = withUiStroke(MessageSquare)

/** What a "+" menu offers to open. Without a group, a tab opens in the active one. */
export function useNewTabs({ hasBot, groupId }: { hasBot: () => boolean; groupId?: () => string }) {
  const workbench = useWorkspaceTabsStore()
  return computed(() =>
    [
      {
        icon: ChatIcon,
        text: 'sidebar.chat',
        isOffered: hasBot(),
        // The group is asked for on the click, not when the list is built, so the tab goes to the
        // group that is current then.
        open: () => workbench.openDraftChat({ groupId: groupId?.() }),
      },
      {
        icon: TerminalIcon,
        text: 'chat.tabBarToolkit.newTerminal',
        isOffered: workbench.mayOpen('terminal'),
        open: () => workbench.openTerminal(groupId?.()),
      },
      {
        icon: BrowserIcon,
        text: 'chat.tabBarToolkit.openBrowser',
        isOffered: workbench.mayOpen('browser'),
        open: () => workbench.openBrowser(groupId?.()),
      },
      {
        icon: ComputerIcon,
        text: 'chat.tabBarToolkit.openDesktop',
        isOffered: workbench.mayOpen('display'),
        open: () => workbench.openDisplay(groupId?.()),
      },
    ].filter(({ isOffered }) => isOffered),
  )
}
