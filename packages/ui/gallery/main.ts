/*
 * Mounts the gallery component on `#app` and loads its stylesheet.
 */
import { createApp } from 'vue'
import Gallery from './Gallery.vue'
import './gallery.css'

createApp(Gallery).mount('#app')
