import { useEventListener } from '@vueuse/core'
import { onBeforeUnmount, onMounted, ref, shallowRef } from 'vue'
import { useRoute } from 'vue-router'
import { fetchEnabledOAuthProviders, fetchSaaSAuthConfig, hasPlatformSession } from '@/store/auth/auth-api'
import { OAUTH_SIGNIN_PENDING_KEY } from '@/store/auth/browser-timezone'
import { resetUnauthorizedNotice } from '@/lib/api-client'
import { INVITE_TOKEN_STORAGE_KEY, resolveInvitationToken } from '@/lib/team-api'
import { toReturnToParam } from '@/lib/return-address'
import { safeSessionGet } from '@/utils/safe-storage'
import { firstText } from '@/utils/records'
import { reportFailure } from './failures'
import { isKnownProvider, type useProviderSignIn } from './useProviderSignIn'
import type { SignIn } from './useSignIn'

const RETRY_MS = 4000

/**
 * Asks the server how to sign in, and whether that is needed at all. The form appears only when it is sure that nobody
 * is signed in; without an answer the page goes on asking, and so recovers when the connection is back.
 */
export function useStart(signIn: SignIn, providers: ReturnType<typeof useProviderSignIn>) {
  const route = useRoute()
  const bootReady = ref(false)
  /** Why it is still unknown whether the user is signed in. */
  const failure = shallowRef<unknown>()
  let reportTimezone = false
  let retry: ReturnType<typeof setTimeout> | undefined
  let left = false

  async function readSettings(): Promise<boolean> {
    const [config, names] = await Promise.all([fetchSaaSAuthConfig(), fetchEnabledOAuthProviders()])
    signIn.loginMethod.value = config.loginMethod
    providers.oauthProviders.value = names.filter(isKnownProvider)
    return !config.unanswered
  }

  /** Resolves to whether nobody is signed in. A signed-in user is led on to the workspace. */
  async function isSignedOut(): Promise<boolean> {
    try {
      if (!(await hasPlatformSession())) return true
      // The user has signed in in another window.
      if (bootReady.value) resetUnauthorizedNotice()
      // Skipped if the user has already submitted the form.
      await signIn.exclusively(async () => {
        if (left) return
        reportTimezone ||= safeSessionGet(OAUTH_SIGNIN_PENDING_KEY) === '1'
        await signIn.continueAfterAuth({ reportTimezone, onFailure: (reason) => (failure.value = reason) })
      })
    } catch (reason) {
      failure.value = reason
    }
    return false
  }

  async function start() {
    clearTimeout(retry)
    const [answered, signedOut] = await Promise.all([readSettings(), isSignedOut()])
    if (left) return
    bootReady.value ||= signedOut
    if (answered && signedOut) void providers.startGoogleOneTap()
    else retry = setTimeout(() => void start(), RETRY_MS)
  }

  async function prefillInvitationEmail() {
    const token = safeSessionGet(INVITE_TOKEN_STORAGE_KEY)?.trim()
    if (!token) return
    try {
      const email = firstText((await resolveInvitationToken(token)).email)
      // A late answer must not replace what was typed meanwhile.
      if (email && !signIn.identifier.value && signIn.step.value === 'identifier')
        signIn.identifier.value = email
    } catch (reason) {
      reportFailure(reason, 'auth.unified.inviteResolveFailed')
    }
  }

  /** The user may have signed in in another window meanwhile. */
  async function followOtherWindow() {
    if (bootReady.value && (await hasPlatformSession().catch(() => false))) void start()
  }
  useEventListener(window, 'focus', followOtherWindow)

  onMounted(() => {
    if (toReturnToParam(route.query.return_to)?.startsWith('/invite/accept')) void prefillInvitationEmail()
    void start()
  })
  onBeforeUnmount(() => {
    left = true
    clearTimeout(retry)
  })

  return { bootReady, failure, retry: start }
}
