import { type Component, defineAsyncComponent, type FunctionalComponent, h, shallowRef } from 'vue'
import { withStylesheetRecovery } from '@/lib/chunk-load-error'
import { codeRetryMs } from '@/lib/lazy-component'
import { withTimeLimit } from '@/utils/time-limit'
import LoadState from './load-state.vue'
import { afterWidgetWords } from './widget-words'

/** The editor is large. If it takes longer, the failure gives way to it as soon as it is there. */
const LIMIT_MS = 20_000

/**
 * Makes a component that brings the editor widget with it load its code when it is first drawn. After a failure it is
 * tried again until it succeeds.
 */
export function lazyEditorComponent<Loaded extends Component>(load: () => Promise<{ default: Loaded }>) {
  const loader = withStylesheetRecovery(afterWidgetWords(load))
  const retryNow = shallowRef<() => void>()
  const Placeholder: FunctionalComponent = () => h(LoadState, { retry: retryNow.value })
  Placeholder.inheritAttrs = false
  return defineAsyncComponent<Loaded>({
    loader: () => withTimeLimit(LIMIT_MS, loader),
    loadingComponent: Placeholder,
    onError(_failure, retry, _fail, failures) {
      const timer = setTimeout(retry, codeRetryMs(failures))
      retryNow.value = () => {
        clearTimeout(timer)
        retryNow.value = undefined
        retry()
      }
    },
  })
}

export const LazyCodeEditor = lazyEditorComponent(() => import('./index.vue'))
