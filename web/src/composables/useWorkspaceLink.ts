import { toast } from '@tavro/ui'
import { getActivePinia } from 'pinia'
import { useI18n } from 'vue-i18n'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { classifyWorkspaceLink } from '@/utils/workspace-link'

/** Opens links to the bot's files and servers in the workbench. All others keep their usual way. */
export function useWorkspaceLink() {
  const { t } = useI18n()
  const pinia = getActivePinia()

  return (event: MouseEvent, href: string) => {
    const link = classifyWorkspaceLink(href)
    if (event.button > 1 || (link?.kind !== 'file' && link?.kind !== 'browser')) return
    event.preventDefault()
    // Get the store only now: release notes and the like have links too, and are shown without a workbench.
    const workbench = useWorkspaceTabsStore(pinia)
    const isOpen =
      link.kind === 'file' ? workbench.openFile(link.path) : workbench.openBrowserAt(link.address)
    if (!isOpen) toast.error(t('chat.workspaceLinkUnavailable'))
  }
}
