/** The items of the settings' navigation. */
import { Blocks, Box, CircleUserRound, CreditCard, Gauge, Info, MousePointer2, UsersRound } from '@lucide/vue'
import { ComputerIcon, ShortcutIcon } from '@tavro/ui'
import type { Component } from 'vue'
import type { RouteLocationNormalizedLoaded } from 'vue-router'
import AppearanceIcon from './appearance-icon.vue'

export interface SettingsItem {
  /** The route it opens. */
  name: string
  label: string
  icon: Component
  iconClass?: string
  /** Pages below a path that belong to the item too. */
  covers?: (path: string) => boolean
}

export const settingsGroups: { key: string; heading?: string; items: SettingsItem[] }[] = [
  {
    key: 'workspace',
    items: [
      {
        name: 'bots',
        label: 'sidebar.bots',
        icon: MousePointer2,
        iconClass: '-scale-x-100',
        covers: (path) => path.includes('/settings/bots'),
      },
      { name: 'providers', label: 'sidebar.providers', icon: Box },
      { name: 'runtimes', label: 'sidebar.runtimes', icon: ComputerIcon },
      {
        name: 'zindra',
        label: 'sidebar.zindra',
        icon: Blocks,
        covers: (path) => path.startsWith('/settings/zindra'),
      },
    ],
  },
  {
    key: 'team',
    heading: 'sidebar.group.team',
    items: [
      { name: 'people', label: 'sidebar.general', icon: UsersRound },
      { name: 'usage', label: 'sidebar.usage', icon: Gauge },
      { name: 'billing', label: 'sidebar.billing', icon: CreditCard },
    ],
  },
  {
    key: 'personal',
    heading: 'sidebar.group.personal',
    items: [
      { name: 'profile', label: 'sidebar.profile', icon: CircleUserRound },
      { name: 'appearance', label: 'sidebar.appearance', icon: AppearanceIcon },
      { name: 'keyboard', label: 'sidebar.keyboard', icon: ShortcutIcon },
      { name: 'about', label: 'sidebar.about', icon: Info },
    ],
  },
]

export const isItemShown = (
  { name, covers }: SettingsItem,
  route: Pick<RouteLocationNormalizedLoaded, 'name' | 'path'>,
) => (covers ? covers(route.path) : route.name === name)
