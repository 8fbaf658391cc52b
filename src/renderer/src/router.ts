import { createMemoryHistory, createRouter, createWebHistory } from 'vue-router'
import { installBackHistory } from '@/composables/useBackNavigation'
import { leavePage } from '@/lib/api-error-request'
import { pageAddressOf } from '@/lib/page-address'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { isChunkLoadError, reloadForChunkLoadError } from '@/lib/chunk-load-error'
import { confirmPerson } from '@/store/auth/person'
import { fetchPlatformUser } from '@/lib/platform-user'
import { createDesktopRouteGuard } from '@/router-guards/desktop-route-guard'
import { ensureOnboarding, hasOnboardingInProgress } from '@/router-guards/onboarding-check'
import { createPatientGuard } from '@/router-guards/patient-guard'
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

const inShell = window.api !== undefined
const readRuntimeState = revalidateActiveRuntimeState(fetchRuntimeState)
onAuthSessionCleared(readRuntimeState.clear)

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

router.onError((error) => {
  if (isChunkLoadError(error) && reloadForChunkLoadError()) {
    console.warn('[Router] Chunk load failed, reloading...')
  }
})

router.beforeEach(
  createPatientGuard(
    createDesktopRouteGuard({
      isDev: false,
      ensureOnboarding,
      hasOnboardingInProgress,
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
router.afterEach(resumeInterruptedCreation)
router.afterEach(leavePage)

/** The shell routes in memory: the window keeps one URL, and a start always opens "/". */
function createShellHistory() {
  const history = createMemoryHistory()
  const missing = new URLSearchParams(window.location.search).get('notFound')
  if (missing) {
    history.replace(`/not-found?path=${encodeURIComponent(missing)}`)
    window.history.replaceState(null, '', '/')
  } else if (window.location.pathname === '/login') {
    // Signing out loads this address.
    history.replace('/login')
  }
  return history
}
