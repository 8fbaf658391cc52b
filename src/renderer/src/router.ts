/*
 * Creates the router at module load and ties it to the rest of the page. The shell gets a history
 * in memory, a browser the address bar. A navigation first passes the nested guards, which read
 * the runtime state through a wrapper that is cleared with the session. A page whose chunk can't
 * be loaded ends in the error handler.
 */
import { toast } from '@tavro/ui'
import { createMemoryHistory, createRouter, createWebHistory, START_LOCATION } from 'vue-router'
import { installBackHistory } from '@/composables/useBackNavigation'
import { apiErrorFallbackMessage } from '@/lib/api-error-text'
import { toastApiError } from '@/lib/api-error-toast'
import { followImportLinks } from '@/lib/import-link'
import { pageAddressOf } from '@/lib/page-address'
import { isSignOutOwed, onAuthSessionCleared } from '@/lib/auth-session'
import { showBootFailure } from '@/lib/boot-splash'
import { isChunkLoadError, reloadForChunkLoadError } from '@/lib/chunk-load-error'
import { confirmPerson } from '@/store/auth/person'
import { fetchPlatformUser } from '@/lib/platform-user'
import { createDesktopRouteGuard } from '@/router-guards/desktop-route-guard'
import { ensureOnboarding, hasOnboardingInProgress } from '@/router-guards/onboarding-check'
import { createPatientGuard, tellOfSlowPages } from '@/router-guards/patient-guard'
import { resumeInterruptedCreation } from '@/router-guards/resume-creation'
import {
  fetchRuntimeState,
  resolveTeamGate,
  resolveTeamRuntimeAccess,
  revalidateActiveRuntimeState,
} from '@/router-guards/team-runtime-gate'
import { createAppRoutes } from '@/routes'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'

/** The toast about a page that could not be loaded. */
const UNLOADED = 'unloaded-page'
const inShell = window.api !== undefined
/**
 * The guard below must get this wrapper and not `fetchRuntimeState` itself, because the end of a
 * session clears this one instance.
 */
const readRuntimeState = revalidateActiveRuntimeState(fetchRuntimeState)
onAuthSessionCleared(readRuntimeState.clear)
followImportLinks()

export const router = createRouter({
  history: inShell ? createShellHistory() : createWebHistory(),
  routes: [
    { path: '/connect', name: 'ConnectServer', component: () => import('./connect/ConnectServer.vue') },
    {
      path: '/not-found',
      name: 'desktop-not-found',
      component: () => import('./not-found/NotFound.vue'),
    },
    ...createAppRoutes('desktop'),
  ],
})
installBackHistory(router)
pageAddressOf(router)

// A chunk error leads to a reload, to a failure on the boot screen while no navigation has
// finished yet, or to a toast. A navigation that ends in such an error skips the `afterEach`
// hooks, so the toast outlives its own failure; its fixed id lets the last hook dismiss it after a
// later navigation.
router.onError(async (error, to) => {
  if (!isChunkLoadError(error)) return
  // The shell's window keeps its one address.
  if (await reloadForChunkLoadError(inShell ? undefined : to.fullPath))
    console.warn('[Router] Chunk load failed, reloading...')
  else if (router.currentRoute.value === START_LOCATION) showBootFailure(String(error))
  // The page in front stays, so nothing else tells why the press was in vain.
  else toastApiError(error, apiErrorFallbackMessage(), { prefixFallback: false }, { id: UNLOADED })
})

router.beforeEach(
  createPatientGuard(
    createDesktopRouteGuard({
      isDev: false,
      ensureOnboarding,
      hasOnboardingInProgress,
      isSignOutOwed,
      confirmPerson,
      fetchPlatformUser,
      fetchRuntimeState: readRuntimeState,
      resolveTeamRuntimeAccess,
      resolveTeamGate,
      useTeamStore,
      useUserStore,
    }),
  ),
)
tellOfSlowPages(router)
router.afterEach(resumeInterruptedCreation(router))
router.afterEach(() => toast.dismiss(UNLOADED))

/** The shell routes in memory: the window keeps one URL, and a start always opens "/". */
function createShellHistory() {
  // Replacing the entry before the router exists makes it the first location, with nothing behind
  // it. `get` decodes the value, so it is encoded again: `?notFound=%2Fa%3Fb%3D1` yields `/a?b=1`
  // and opens `/not-found?path=%2Fa%3Fb%3D1`.
  const history = createMemoryHistory()
  const missing = new URLSearchParams(window.location.search).get('notFound')
  if (missing) {
    history.replace(`/not-found?path=${encodeURIComponent(missing)}`)
    // Without this, a reload of the window would read `notFound` again and reopen the same page.
    window.history.replaceState(null, '', '/')
  } else if (window.location.pathname === '/login') {
    // Signing out loads this address.
    history.replace('/login')
  }
  return history
}
