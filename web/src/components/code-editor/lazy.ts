import type { Component } from 'vue'
import { lazyComponent } from '@/lib/lazy-component'
import { afterWidgetWords } from './widget-words'

/** Makes a lazy component that brings the editor widget with it. */
export const lazyEditorComponent = <Loaded extends Component>(load: () => Promise<{ default: Loaded }>) =>
  lazyComponent(afterWidgetWords(load), { fillsPane: true })

export const loadCodeEditor = afterWidgetWords(() => import('./index.vue'))
export const LazyCodeEditor = lazyComponent(loadCodeEditor, { fillsPane: true })
