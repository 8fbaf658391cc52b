import { focusFirstStop, focusOnceDrawn, takeFocus } from '@tavro/ui'
import { activeKeyboardDialog } from '@/lib/keyboard-gate'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { COARSE_POINTER_MEDIA, matchesMedia } from '@/utils/environment'

/** Where a tab takes text. */
const ENTRY = '.code-surface, .xterm, form'

export const activePane = () => document.querySelector<HTMLElement>('[data-workbench-active-panel="true"]')

/** Leads the keyboard into the active tab, after a command that has opened, changed, moved or closed a tab. */
export function enterActiveTab() {
  const workbench = useWorkspaceTabsStore()
  focusOnceDrawn(() => {
    if (activeKeyboardDialog()) return true
    // The pane waits for what still loads. It also stands in for the composer of a chat that can only be read.
    const pane = activePane()
    takeFocus(pane, { preventScroll: true })
    // On a touch screen a text field would raise the keyboard unasked.
    if (matchesMedia(COARSE_POINTER_MEDIA)) return true
    // What one was changing comes before a form's first field, and before the composer.
    const left = pane?.querySelector<HTMLElement>('[data-message-editor], [data-last-used]')
    if (takeFocus(left, { preventScroll: true })) return true
    if (!workbench.activePanelIsChat)
      return focusFirstStop(pane?.querySelector(ENTRY), { preventScroll: true })
    workbench.requestChatInputFocus()
    return true
  })
}
