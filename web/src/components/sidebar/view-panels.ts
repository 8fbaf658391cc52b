/** The column's views beside the sessions. Each is a chunk of its own, so the chat does not wait for it. */
import { type Component, defineAsyncComponent } from 'vue'
import { withStylesheetRecovery } from '@/lib/chunk-load-error'

export const PanelFiles: Component = defineAsyncComponent(
  withStylesheetRecovery(() => import('./files/panel-files.vue')),
)

export const PanelSchedule: Component = defineAsyncComponent(
  withStylesheetRecovery(() => import('./schedule/panel-schedule.vue')),
)

export const PanelZindra: Component = defineAsyncComponent(
  withStylesheetRecovery(() => import('./zindra/panel-zindra.vue')),
)
