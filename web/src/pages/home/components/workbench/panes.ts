/*
 * Maps each kind of tab to the component that shows it. The chat is bundled with this module,
 * while the others are wrapped once, here, around a loader that runs when the pane is first
 * rendered. The same loaders serve the list for prefetching.
 */
import type { Component } from 'vue'
import type { TabKind } from '@/workbench'
import { lazyPanel, type PanelLoader } from './lazy-panel'
import ViewChat from './view-chat.vue'

/**
 * `satisfies` makes a new tab kind without a loader a type error, yet keeps the exact keys, from
 * which `terminal` is taken out below.
 */
const panelLoaders = {
  file: () => import('./view-file.vue'),
  preview: () => import('./view-preview.vue'),
  asset: () => import('./view-asset.vue'),
  terminal: () => import('./terminal/terminal-pane.vue'),
  browser: () => import('./browser/browser-pane.vue'),
  display: () => import('@/components/display/display-pane.vue'),
  schedule: () => import('./view-schedule.vue'),
} satisfies Record<Exclude<TabKind, 'chat'>, PanelLoader>

export const panes: Record<TabKind, Component> = {
  chat: ViewChat,
  file: lazyPanel(panelLoaders.file),
  preview: lazyPanel(panelLoaders.preview),
  asset: lazyPanel(panelLoaders.asset),
  terminal: lazyPanel(panelLoaders.terminal),
  browser: lazyPanel(panelLoaders.browser),
  display: lazyPanel(panelLoaders.display),
  schedule: lazyPanel(panelLoaders.schedule),
}

/** The panes to load in idle time. Terminals are left out: their code is large and seldom needed. */
export const panelsToPrefetch: readonly PanelLoader[] = (({ terminal: _terminal, ...others }) =>
  Object.values(others))(panelLoaders)
