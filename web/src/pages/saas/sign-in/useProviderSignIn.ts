/**
 * Signing in through Google, GitHub or Microsoft: the buttons, the one-tap prompt, and results that come back in
 * the page's address.
 */
import { useEventListener } from '@vueuse/core'
import { onScopeDispose, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { renderI18nMessage } from '@/i18n/catalogs'
import { fetchGoogleOneTapConfig, loginWithGoogleOneTap, startOAuthSignIn } from '@/store/auth/auth-api'
import { OAUTH_SIGNIN_PENDING_KEY } from '@/store/auth/browser-timezone'
import { useDesktopShell } from '@/lib/desktop-shell'
import { showGoogleOneTap } from '@/lib/google-one-tap'
import { isSignOutOwed, oweSignOut } from '@/lib/auth-session'
import { buildLoginRedirect } from '@/lib/return-address'
import { firstQueryValue } from '@/utils/query-values'
import { safeSessionGet, safeSessionRemove, safeSessionSet } from '@/utils/safe-storage'
import { acceptedFields, reportFailure, showFailure } from './failures'
import type { SignIn } from './useSignIn'

export const PROVIDER_LABELS = { GOOGLE: 'Google', GITHUB: 'GitHub', MICROSOFT: 'Microsoft' } as const
export type Provider = keyof typeof PROVIDER_LABELS

/** In the return address of a sign-in: only a provider's answer comes back with it, neither Back nor a typed address. */
const ANSWERED = 'answered'

export const isKnownProvider = (name: string): name is Provider => Object.hasOwn(PROVIDER_LABELS, name)

export function useProviderSignIn(signIn: SignIn) {
  const { step, oauthLoadingProvider, exiting } = signIn
  const route = useRoute()
  const router = useRouter()
  const inShell = useDesktopShell()
  const oauthProviders = ref<Provider[]>([])

  function onOAuthSignIn(provider: Provider) {
    if (signIn.busy.value) return
    oauthLoadingProvider.value = provider
    safeSessionSet(OAUTH_SIGNIN_PENDING_KEY, '1')
    // The provider returns to this page's address, without what no other site may learn.
    const { href } = router.resolve(buildLoginRedirect(route.query.return_to))
    const returnTo = new URL(href, window.location.href)
    if (isSignOutOwed()) returnTo.searchParams.set(ANSWERED, '1')
    startOAuthSignIn(provider, returnTo.href)
  }

  // The page can outlive a provider sign-in: the shell opens it in another window, a browser restores the page on the
  // way back, and the user may stay because of unsaved files. Without a result, one must be able to start anew.
  const forgetProvider = () => {
    oauthLoadingProvider.value = undefined
  }
  if (inShell) useEventListener(window, 'focus', forgetProvider)
  else {
    useEventListener(window, 'pageshow', (event) => event.persisted && forgetProvider())
    useEventListener(window.navigation, 'navigateerror', forgetProvider)
  }

  function handleOAuthResult() {
    const { login, mfa_token: token, reason, request_id, trace_id, return_to } = route.query
    const result = firstQueryValue(login)
    if (!result) {
      // The new session has replaced the one that a sign-out had still to end.
      if (route.query[ANSWERED] && safeSessionGet(OAUTH_SIGNIN_PENDING_KEY) === '1') oweSignOut(false)
      return
    }
    safeSessionRemove(OAUTH_SIGNIN_PENDING_KEY)
    forgetProvider()
    if (result === 'mfa') signIn.startMfa(firstQueryValue(token))
    if (result === 'error') {
      showProviderError(firstQueryValue(reason), { request_id, trace_id })
    }
    // Token, reason and ids must stay neither in the address nor in the history.
    void router.replace(buildLoginRedirect(return_to))
  }

  function showProviderError(reason: string, ids: Record<string, unknown>) {
    if (reason === 'registration_disabled') return signIn.showNotice('closed')
    if (reason === 'account_pending_approval') return signIn.showNotice('pending')
    const text =
      renderI18nMessage(`auth.oauthCallback.reasons.${reason}`) ||
      renderI18nMessage('auth.oauthCallback.failed')
    showFailure(text, ids)
  }

  let left = false
  let cancelPrompt: (() => void) | undefined

  function stopGoogleOneTap() {
    cancelPrompt?.()
    cancelPrompt = undefined
  }

  const wantsOneTap = () =>
    !inShell && oauthProviders.value.includes('GOOGLE') && step.value === 'identifier' && !exiting.value

  async function startGoogleOneTap() {
    if (!wantsOneTap()) return
    const config = await fetchGoogleOneTapConfig()
    if (!config || left || !wantsOneTap()) return
    stopGoogleOneTap()
    cancelPrompt = showGoogleOneTap({ ...config, onCredential: onGoogleOneTapCredential })
  }

  const onGoogleOneTapCredential = (credential: string) =>
    signIn.exclusively(async () => {
      stopGoogleOneTap()
      let next: unknown
      try {
        ;({ next } = await acceptedFields(loginWithGoogleOneTap(credential)))
      } catch (failure) {
        if (!signIn.showNoticeFor(failure)) reportFailure(failure, 'auth.oauthCallback.failed')
        return
      }
      if (next === 'mfa') signIn.startMfa('')
      else await signIn.continueAfterAuth({ reportTimezone: true })
    })

  onScopeDispose(() => {
    left = true
    stopGoogleOneTap()
  })

  watch(step, (now) => (now === 'identifier' ? startGoogleOneTap() : stopGoogleOneTap()))
  watch(() => firstQueryValue(route.query.login), handleOAuthResult, { immediate: true })

  return { oauthProviders, onOAuthSignIn, startGoogleOneTap }
}
