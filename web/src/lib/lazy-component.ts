import { toast } from '@tavro/ui'
import { type Component, defineAsyncComponent } from 'vue'
import { backoffMs } from '@shared/backoff'
import { renderI18nMessage } from '@/i18n/catalogs'
import { withTimeLimit } from '@/utils/time-limit'
import { toastApiError } from './api-error-toast'
import { withStylesheetRecovery } from './chunk-load-error'

const LIMIT_MS = 15_000
/** How long to wait after so many failures before missing code is loaded again. */
export const codeRetryMs = (failures: number) => backoffMs(failures - 1, 2000, 10_000)

/** The toast about parts of the screen whose code could not be loaded, and those that it is about. */
const UNLOADED = 'unloaded-part'
const missing = new Set<unknown>()

/** For the toast about missing code: after a new release, only a reload finds it. */
export const reloadAction = () => ({
  label: renderI18nMessage('chat.panelLoad.reloadPage'),
  onClick: () => window.location.reload(),
})

/**
 * Makes a component whose code is loaded when it is first drawn. Until that succeeds it is tried again and again, and a
 * toast says so. `loadingComponent` stands in its place meanwhile.
 */
export const lazyComponent = <Loaded extends Component>(
  load: () => Promise<{ default: Loaded }>,
  loadingComponent?: Component,
) => {
  const loader = withStylesheetRecovery(load)
  return defineAsyncComponent<Loaded>({
    loadingComponent,
    async loader() {
      const module = await withTimeLimit(LIMIT_MS, loader)
      if (missing.delete(loader) && missing.size === 0) toast.dismiss(UNLOADED)
      return module
    },
    onError(failure, retry, _fail, failures) {
      if (!missing.has(loader)) {
        toastApiError(failure, renderI18nMessage('common.loadFailed'), {
          id: UNLOADED,
          duration: 0,
          action: reloadAction(),
        })
      }
      missing.add(loader)
      setTimeout(retry, codeRetryMs(failures))
    },
  })
}
