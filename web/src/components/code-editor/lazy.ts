import { PanePlaceholder } from '@tavro/ui'
import { defineAsyncComponent, type FunctionalComponent, h } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { withStylesheetRecovery } from '@/lib/chunk-load-error'

function placeholder(textKey: string, loading: boolean): FunctionalComponent {
  const Placeholder: FunctionalComponent = () =>
    h(PanePlaceholder, { loading }, () => renderI18nMessage(textKey))
  Placeholder.inheritAttrs = false
  return Placeholder
}

/** The code editor, loaded when it is first drawn. */
export const LazyCodeEditor = defineAsyncComponent({
  loader: withStylesheetRecovery(async () => (await import('./index.vue')).default),
  loadingComponent: placeholder('common.loading', true),
  errorComponent: placeholder('common.loadFailed', false),
})
