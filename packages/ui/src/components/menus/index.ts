export * from './classes'
export { default as MenuScrollArea } from './MenuScrollArea.vue'
export { default as ScrollArea } from './ScrollArea.vue'
export { default as ScrollBar } from './ScrollBar.vue'
