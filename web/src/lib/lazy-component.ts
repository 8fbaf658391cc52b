import { PanePlaceholder, toast } from '@tavro/ui'
import { type Component, defineAsyncComponent, type FunctionalComponent, h, ref } from 'vue'
import { renderI18nMessage } from '@/i18n/catalogs'
import { toastApiError } from './api-error-toast'
import { withStylesheetRecovery } from './chunk-load-error'

/** The toast about parts of the screen whose code could not be loaded, and those that it is about. */
const UNLOADED = 'unloaded-part'
const missing = new Set<unknown>()

/** For the toast about missing code: after a new release, only a reload finds it. */
export const reloadAction = () => ({
  label: renderI18nMessage('chat.panelLoad.reloadPage'),
  onClick: () => window.location.reload(),
})

/**
 * The options of an asynchronous component that says so when its code is missing. The next click tries again, since it
 * may be the one that opens the part anew.
 */
export const tellIfMissing = <Module>(load: () => Promise<Module>) => ({
  async loader() {
    const module = await load()
    if (missing.delete(load) && missing.size === 0) toast.dismiss(UNLOADED)
    return module
  },
  onError(failure: Error, retry: () => void) {
    if (!missing.has(load)) {
      const options = { id: UNLOADED, duration: 0, action: reloadAction() }
      toastApiError(failure, renderI18nMessage('common.loadFailed'), {}, options)
    }
    missing.add(load)
    window.addEventListener('click', retry, { once: true, capture: true })
  },
})

/**
 * Makes a component whose code is loaded when it is first drawn. One that fills a pane has a placeholder there meanwhile.
 */
export const lazyComponent = <Loaded extends Component>(
  load: () => Promise<{ default: Loaded }>,
  { fillsPane = false } = {},
) => {
  const { loader, onError } = tellIfMissing(withStylesheetRecovery(load))
  const isMissing = ref(false)
  const Placeholder: FunctionalComponent = () =>
    h(PanePlaceholder, { loading: !isMissing.value }, () =>
      renderI18nMessage(isMissing.value ? 'common.loadFailed' : 'common.loading'),
    )
  Placeholder.inheritAttrs = false
  return defineAsyncComponent<Loaded>({
    loader() {
      isMissing.value = false
      return loader()
    },
    loadingComponent: fillsPane ? Placeholder : undefined,
    onError(failure, retry) {
      isMissing.value = true
      onError(failure, retry)
    },
  })
}
