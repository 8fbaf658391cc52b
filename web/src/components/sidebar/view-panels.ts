/** The column's views beside the sessions. Each is a chunk of its own, so the chat does not wait for it. */
import { type Component, defineAsyncComponent } from 'vue'

const notBuilt = () => import('./view-not-built.vue')

export const PanelFiles: Component = defineAsyncComponent(notBuilt)

export const PanelSchedule: Component = defineAsyncComponent(notBuilt)

export const PanelZindra: Component = defineAsyncComponent(notBuilt)
