/**
 * Where the code of each tab of a bot's page lives. A tab gets the loaded bot's id as `botId`, which never changes for
 * one instance, stays alive while others are shown, and wraps itself in `<PageShell variant="tab">`.
 */
import type { Component } from 'vue'
import type { BotTabValue } from './tabs'

export const tabLoaders = {
  overview: () => import('../components/settings/overview/bot-overview.vue'),

  general: () => import('../components/settings/general/bot-settings.vue'),

  'remote-runtime': () => import('../components/workspace/computers/bot-remote-runtime.vue'),

  container: () => import('../components/workspace/bot-container.vue'),

  memory: () => import('../components/memory/bot-memory.vue'),

  channels: () => import('../components/channels/bot-channels.vue'),

  advanced: () => import('../components/settings/advanced/bot-advanced.vue'),

  access: () => import('../components/access/bot-access.vue'),

  agents: () => import('../components/agents/bot-agents.vue'),

  mcp: () => import('../components/mcp/bot-mcp.vue'),

  apps: () => import('../components/apps/bot-apps.vue'),
} satisfies Record<BotTabValue, () => Promise<{ default: Component }>>
