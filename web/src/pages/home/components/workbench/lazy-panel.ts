/** Panes whose code is loaded when they are first needed. */
import {
  type Component,
  defineAsyncComponent,
  defineComponent,
  type FunctionalComponent,
  h,
  provide,
  ref,
} from 'vue'
import { withStylesheetRecovery } from '@/lib/chunk-load-error'
import { retryPanelLoadKey } from './panel-load'
import WorkbenchPanelLoadState from './workbench-panel-load-state.vue'

/** A hanging request is told like a failed one. The pane still appears if its code arrives after all. */
const LIMIT_MS = 20_000

export type PanelLoader = () => Promise<{ default: Component }>

export const PanelLoadFailed: FunctionalComponent = () => h(WorkbenchPanelLoadState, { failed: true })
PanelLoadFailed.inheritAttrs = false

/** Loads a part inside a tab's pane on demand. After a failure, its retry loads the whole pane again. */
export const lazyPanelContent = (load: PanelLoader): Component =>
  defineAsyncComponent({
    loader: withStylesheetRecovery(load),
    loadingComponent: WorkbenchPanelLoadState,
    errorComponent: PanelLoadFailed,
    timeout: LIMIT_MS,
  })

export function lazyPanel(load: PanelLoader): Component {
  const Panel = lazyPanelContent(load)
  return defineComponent({
    name: 'LazyPanel',
    inheritAttrs: false,
    setup(_props, { attrs }) {
      const attempt = ref(0)
      provide(retryPanelLoadKey, () => attempt.value++)
      return () => h(Panel, { ...attrs, key: attempt.value })
    },
  })
}
