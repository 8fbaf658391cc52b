import { Blocks, Calendar, Files, MessageCircle } from '@lucide/vue'
import { withUiStroke } from '@tavro/ui'
import { computed, watch } from 'vue'
import { useChatStore } from '@/store/chat-list'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import type { SidebarView } from '@/store/workspace-tabs/sidebar'
import { hasBotPermission } from '@/utils/bot-permissions'

const VIEWS = [
  { id: 'sessions', labelKey: 'chat.activityBar.sessions', icon: withUiStroke(MessageCircle) },
  { id: 'files', labelKey: 'chat.activityBar.files', icon: withUiStroke(Files) },
  { id: 'schedule', labelKey: 'chat.activityBar.schedule', icon: withUiStroke(Calendar) },
  { id: 'zindra', labelKey: 'zindra.title', icon: withUiStroke(Blocks) },
] as const

export type SidebarViewEntry = (typeof VIEWS)[number]

/** The views that the column or the navigation sheet offers for the current bot, and the one that shows. */
export function useSidebarViews({ withMarketplace }: { withMarketplace: boolean }) {
  const chat = useChatStore()
  const workbench = useWorkspaceTabsStore()

  const bot = computed(() => chat.bots.find(({ id }) => id === chat.currentBotId))
  const mayReadFiles = computed(() => hasBotPermission(bot.value?.current_user_permissions, 'workspace_read'))
  const views = computed(() =>
    VIEWS.filter(({ id }) => (id !== 'files' || mayReadFiles.value) && (id !== 'zindra' || withMarketplace)),
  )
  const shownView = computed<SidebarView>(
    () => views.value.find(({ id }) => id === workbench.sidebarView)?.id ?? 'sessions',
  )

  watch(
    [views, bot],
    () => {
      // Until the bot has loaded its permissions are unknown: a stored files view has to survive the start.
      if (workbench.sidebarView === 'files' && !bot.value) return
      if (workbench.sidebarView !== shownView.value) workbench.sidebarView = shownView.value
    },
    { immediate: true },
  )

  return { bot, views, shownView, mayReadFiles }
}
