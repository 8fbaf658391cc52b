import './styles.css'
import { PiniaColada } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import type { ShellApi } from '@shared/bridge'
import { i18n, i18nReady } from '@/i18n'
import { configureRuntime, getCurrentTeamId, setupApiClient } from '@/lib/api-client'
import { showBootFailure } from '@/lib/boot-splash'
import { reportAfterSignIn } from '@/store/auth/browser-timezone'
import { DesktopServerManagedKey } from '@/lib/desktop-shell'
import { KEYBOARD_REGISTRY } from '@/lib/keyboard-commands'
import { followPresses } from '@/lib/meant-clicks'
import { followAuthSession } from '@/store/auth/person'
import { pageAddressOf } from '@/lib/page-address'
import { configureProviderIconLoader } from '@/lib/provider-icon-cache'
import {
  createQueryCachePersistencePlugin,
  readSavedQueryCache,
  whenQueryCacheRestored,
} from '@/lib/query-cache-persistence'
import {
  activeAddress,
  loginRedirectForCurrentRoute,
  shouldRedirectOnUnauthorized,
} from '@/lib/return-address'
import { loadMainSection, standalonePages } from '@/routes/page-loaders'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { loadKeptValues, onKeptValuesRefused } from '@/utils/kept-values'
import { withTimeLimit } from '@/utils/time-limit'
import App from './App.vue'
import { startChat } from './chat'
import { installClockGuard } from './clock-guard'
import { installFileDropGuard } from './file-drop-guard'
import { startKeyboard } from './keyboard'
import { router } from './router'
import { installSelectionPasteGuard } from './selection-paste-guard'
import { followShellNavigation } from './shell-navigation'

/** The start waits no longer than this for stored values, since the storage may be slow or broken. */
const STORED_VALUES_LIMIT_MS = 4000

// The style sheet has loaded or failed by now. Without it the page would be drawn bare.
const isStyled = getComputedStyle(document.documentElement).getPropertyValue('--background') !== ''
if (isStyled) void bootstrap(window.api)
else showBootFailure('')

/** Starts the page: in the desktop shell, or without one in an ordinary browser. */
async function bootstrap(shell: ShellApi | undefined) {
  loadFirstScreen(shell)
  configureProviderIconLoader(shell?.desktop.loadRemoteIcon)
  installClockGuard()
  installFileDropGuard()
  installSelectionPasteGuard()
  followPresses()
  const openHeldAddresses = shell && followShellNavigation(shell, router)
  const [server] = await Promise.all([shell?.desktop.getServerStatus(), readStoredValues()])
  if (server) configureRuntime({ publicOrigin: server.publicOrigin, wsAuthMode: 'ticket' })
  setupApiClient({ onUnauthorized: openSignIn })

  const app = createApp(App)
  app.use(createPinia())
  followAuthSession()
  app.use(PiniaColada, {
    plugins: [createQueryCachePersistencePlugin()],
    // Nothing looks up a past mutation, and one that is kept keeps its page in memory.
    mutationOptions: { gcTime: 0 },
  })
  app.use(router)
  app.use(i18n)
  app.provide(DesktopServerManagedKey, server?.managed ?? false)
  app.provide(KEYBOARD_REGISTRY, startKeyboard(router, useWorkspaceTabsStore(), shell))
  startChat(shell)

  await Promise.all([whenQueryCacheRestored(), i18nReady])
  app.mount('#app')
  openHeldAddresses?.()
  void reportAfterSignIn(router)
}

async function readStoredValues() {
  onKeptValuesRefused(() => toast.warning(i18n.global.t('chat.inputNotStored')))
  const read = () => Promise.allSettled([loadKeptValues(), readSavedQueryCache()])
  await withTimeLimit(STORED_VALUES_LIMIT_MS, read).catch((failure: unknown) =>
    console.warn('[start] the stored values come too late', failure),
  )
}

/** Fetches the likely first screen while the route guard still asks the server who is there. */
function loadFirstScreen(shell: ShellApi | undefined) {
  const expectsSignIn = shell ? !getCurrentTeamId() : window.location.pathname === '/login'
  const load = expectsSignIn ? standalonePages.login : loadMainSection
  load().catch(() => {}) // The router loads it again, and shows the failure.
}

async function openSignIn() {
  // The user may have been on the way to another page, and returns to that one.
  await pageAddressOf(router).whenIdle()
  if (!shouldRedirectOnUnauthorized(activeAddress(router)?.path)) return
  await router.replace(loginRedirectForCurrentRoute(router))
}
