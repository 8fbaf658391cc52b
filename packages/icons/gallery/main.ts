/*
 * Mounts the gallery component on the page's app element.
 */
import { createApp } from 'vue'
import Gallery from './Gallery.vue'

createApp(Gallery).mount('#app')
