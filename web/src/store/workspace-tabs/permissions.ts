import { computed } from 'vue'
import { type BotPermission, hasBotPermission } from '@/utils/bot-permissions'
import type { TabKind, WorkbenchTab } from '@/workbench'
import type { WorkbenchChat } from './chat-port'

const NEEDED: Record<TabKind, BotPermission | null> = {
  chat: null,
  asset: null,
  file: 'workspace_read',
  preview: 'workspace_read',
  terminal: 'workspace_exec',
  browser: 'manage',
  display: 'manage',
  schedule: 'manage',
}

/** What the user may open of the window's bot. */
export function createTabPermissions(chat: Pick<WorkbenchChat, 'currentBotId' | 'bots'>) {
  const granted = computed(
    () => chat.bots.find(({ id }) => id === chat.currentBotId?.trim())?.current_user_permissions,
  )
  const hasCurrentPermission = (permission: BotPermission) => hasBotPermission(granted.value, permission)
  const isKindAllowed = (kind: TabKind) => NEEDED[kind] === null || hasCurrentPermission(NEEDED[kind])
  return {
    granted,
    hasCurrentPermission,
    isKindAllowed,
    isTabAllowed: ({ target }: WorkbenchTab) => isKindAllowed(target.kind),
  }
}

export type TabPermissions = ReturnType<typeof createTabPermissions>
