import { DetailSkeleton, PageShell, SettingsSection } from '@tavro/ui'
import { type Component, defineAsyncComponent, defineComponent, type FunctionalComponent, h, ref } from 'vue'
import LoadFailedRow from '@/components/load-failed-row/index.vue'
import { reloadForChunkLoadError, withStylesheetRecovery } from '@/lib/chunk-load-error'

export const TabSkeleton: FunctionalComponent = () =>
  h(PageShell, { variant: 'tab', class: 'pt-20', 'aria-busy': true }, () => h(DetailSkeleton))

/** A tab whose code is loaded when it is first opened, and again on Retry when that failed. */
export function lazyTab(load: () => Promise<{ default: Component }>): Component {
  const loader = withStylesheetRecovery(load)
  const attempt = ref(0)
  const Failed: FunctionalComponent = () =>
    h(PageShell, { variant: 'tab' }, () =>
      h(SettingsSection, () => h(LoadFailedRow, { error: undefined, onRetry: () => attempt.value++ })),
    )
  Failed.inheritAttrs = false
  const Tab = defineAsyncComponent({
    async loader() {
      try {
        return await loader()
      } catch (error) {
        // Not before the user's Retry: another tab may hold something unsaved.
        if (attempt.value > 0) await reloadForChunkLoadError()
        throw error
      }
    },
    loadingComponent: TabSkeleton,
    errorComponent: Failed,
  })
  return defineComponent({
    name: 'LazyTab',
    inheritAttrs: false,
    setup:
      (_props, { attrs }) =>
      () =>
        h(Tab, { ...attrs, key: attempt.value }),
  })
}
