import {
  Bot,
  Database,
  Laptop,
  LayoutDashboard,
  Link,
  MessageSquare,
  Package,
  Server,
  Settings,
  ShieldAlert,
  SlidersHorizontal,
} from '@lucide/vue'
import type { Component } from 'vue'
import type { BotWorkspaceBackend } from '@/utils/workspace-runtime'

export type BotTabValue =
  | 'overview'
  | 'general'
  | 'remote-runtime'
  | 'container'
  | 'memory'
  | 'channels'
  | 'advanced'
  | 'access'
  | 'agents'
  | 'mcp'
  | 'apps'

export interface BotTab {
  value: BotTabValue
  label: string
  icon: Component
  group: 'core' | 'capabilities' | 'administration'
  containerOnly?: boolean
}

/** All tabs, in the order of the navigation. */
export const botTabs: BotTab[] = [
  { value: 'overview', label: 'bots.tabs.overview', icon: LayoutDashboard, group: 'core' },
  { value: 'general', label: 'bots.tabs.general', icon: Settings, group: 'core' },
  { value: 'channels', label: 'bots.tabs.channels', icon: MessageSquare, group: 'core' },
  { value: 'mcp', label: 'bots.tabs.mcp', icon: Link, group: 'capabilities' },
  { value: 'agents', label: 'bots.tabs.agents', icon: Bot, group: 'capabilities' },
  { value: 'apps', label: 'bots.tabs.apps', icon: Package, group: 'capabilities' },
  { value: 'memory', label: 'bots.tabs.memory', icon: Database, group: 'capabilities' },
  {
    value: 'container',
    label: 'bots.tabs.container',
    icon: Server,
    group: 'capabilities',
    containerOnly: true,
  },
  { value: 'remote-runtime', label: 'bots.tabs.remoteRuntime', icon: Laptop, group: 'capabilities' },
  { value: 'access', label: 'bots.tabs.access', icon: ShieldAlert, group: 'administration' },
  { value: 'advanced', label: 'bots.tabs.advanced', icon: SlidersHorizontal, group: 'administration' },
]

export function filterBotDetailsTabs(
  tabs: BotTab[],
  context: { canManageBot: boolean; botWorkspaceBackend: BotWorkspaceBackend },
): BotTab[] {
  if (!context.canManageBot) return tabs.filter((tab) => tab.value === 'overview')
  return tabs.filter((tab) => !tab.containerOnly || context.botWorkspaceBackend === 'container')
}

export type TabPlace = { tab: BotTabValue; section?: string }

/** Where a tab named in an address leads. Older links name tabs that were renamed or became sections. */
export function resolveTab(asked: string, tabs: BotTab[]): TabPlace {
  const isSection = ['tool-approval', 'hooks', 'desktop', 'compaction'].includes(asked)
  const renamed = asked === 'acp' ? 'agents' : asked
  const found = tabs.find((tab) => tab.value === (isSection ? 'advanced' : renamed))
  if (!found) return { tab: 'overview' }
  return isSection ? { tab: found.value, section: asked } : { tab: found.value }
}
