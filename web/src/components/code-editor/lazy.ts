import { PanePlaceholder } from '@tavro/ui'
import { type Component, defineAsyncComponent, type FunctionalComponent, h } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { withStylesheetRecovery } from '@/lib/chunk-load-error'
import { afterWidgetWords } from './widget-words'

function placeholder(textKey: string, loading: boolean): FunctionalComponent {
  const Placeholder: FunctionalComponent = () =>
    h(PanePlaceholder, { loading }, () => renderI18nMessage(textKey))
  Placeholder.inheritAttrs = false
  return Placeholder
}

/** Makes a component that brings the editor widget with it load its code when it is first drawn. */
export const lazyEditorComponent = <Loaded extends Component>(load: () => Promise<{ default: Loaded }>) =>
  defineAsyncComponent<Loaded>({
    loader: withStylesheetRecovery(afterWidgetWords(load)),
    loadingComponent: placeholder('common.loading', true),
    errorComponent: placeholder('common.loadFailed', false),
  })

export const LazyCodeEditor = lazyEditorComponent(() => import('./index.vue'))
