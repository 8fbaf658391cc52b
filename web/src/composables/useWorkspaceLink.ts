import { toast } from '@tavro/ui'
import { inject } from 'vue'
import { useI18n } from 'vue-i18n'
import { workspaceOpenerKey } from '@/lib/workspace-opener'
import { classifyWorkspaceLink } from '@/utils/workspace-link'

/** Opens links to the bot's files and servers in the workbench. All others keep their usual way. */
export function useWorkspaceLink() {
  const { t } = useI18n()
  const workbench = inject(workspaceOpenerKey, undefined)

  return (event: MouseEvent, href: string) => {
    const link = classifyWorkspaceLink(href)
    if (event.button > 1 || (link?.kind !== 'file' && link?.kind !== 'browser')) return
    event.preventDefault()
    const opened =
      link.kind === 'file' ? workbench?.openFile(link.path) : workbench?.openBrowserAt(link.address)
    if (!opened) toast.error(t('chat.workspaceLinkUnavailable'))
  }
}
