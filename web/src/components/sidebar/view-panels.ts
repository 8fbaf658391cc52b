/** The column's views beside the sessions. Each is a chunk of its own, so the chat does not wait for it. */
import type { Component } from 'vue'
import { lazyComponent } from '@/lib/lazy-component'

export const PanelFiles: Component = lazyComponent(() => import('./files/panel-files.vue'))

export const PanelSchedule: Component = lazyComponent(() => import('./schedule/panel-schedule.vue'))

export const PanelZindra: Component = lazyComponent(() => import('./zindra/panel-zindra.vue'))
