import { onBeforeUnmount, onMounted, ref } from 'vue'
import { useRoute } from 'vue-router'
import {
  fetchEnabledOAuthProviders,
  fetchSaaSAuthConfig,
  isPlatformSessionValid,
} from '@/store/auth/auth-api'
import { OAUTH_SIGNIN_PENDING_KEY } from '@/store/auth/browser-timezone'
import { INVITE_TOKEN_STORAGE_KEY, resolveInvitationToken } from '@/lib/team-api'
import { safeSessionGet } from '@/utils/safe-storage'
import { firstText } from '@/utils/records'
import { normalizedReturnTo } from './after-sign-in'
import { reportFailure } from './failures'
import { isKnownProvider, type useProviderSignIn } from './useProviderSignIn'
import type { SignIn } from './useSignIn'

const RETRY_MS = 4000

/**
 * Asks the server how to sign in, and whether that is needed at all. Without an answer the page offers the e-mail
 * form and goes on asking, so that it puts itself right when the connection is back.
 */
export function useStart(signIn: SignIn, providers: ReturnType<typeof useProviderSignIn>) {
  const route = useRoute()
  const bootReady = ref(false)
  let retry: ReturnType<typeof setTimeout> | undefined
  let left = false

  async function boot(): Promise<boolean> {
    const [config, names] = await Promise.all([fetchSaaSAuthConfig(), fetchEnabledOAuthProviders()])
    signIn.loginMethod.value = config.loginMethod
    providers.oauthProviders.value = names.filter(isKnownProvider)
    bootReady.value = true
    return !config.unanswered
  }

  /** Tells whether the person was signed in; undefined when that is so, but could not be followed up. */
  async function redirectIfAlreadyLoggedIn(silent: boolean): Promise<boolean | undefined> {
    if (!(await isPlatformSessionValid())) return false
    let done: boolean | undefined = true
    // Skipped if the user has already submitted the form.
    await signIn.exclusively(async () => {
      if (left) return
      const reportTimezone = safeSessionGet(OAUTH_SIGNIN_PENDING_KEY) === '1'
      done = (await signIn.continueAfterAuth({ reportTimezone, silent })) || undefined
    })
    return done
  }

  async function start(again = false) {
    const [answered, signedIn] = await Promise.all([boot(), redirectIfAlreadyLoggedIn(again)])
    if (left || signedIn) return
    if (answered && signedIn === false) void providers.startGoogleOneTap()
    else retry = setTimeout(() => void start(true), RETRY_MS)
  }

  async function prefillInvitationEmail() {
    const token = safeSessionGet(INVITE_TOKEN_STORAGE_KEY)?.trim()
    if (!token) return
    try {
      const email = firstText((await resolveInvitationToken(token)).email)
      // A late answer must not replace what was typed meanwhile.
      if (email && !signIn.identifier.value && signIn.step.value === 'identifier')
        signIn.identifier.value = email
    } catch (failure) {
      reportFailure(failure, 'auth.unified.inviteResolveFailed')
    }
  }

  onMounted(() => {
    if (normalizedReturnTo(route.query.return_to)?.startsWith('/invite/accept')) void prefillInvitationEmail()
    void start()
  })
  onBeforeUnmount(() => {
    left = true
    clearTimeout(retry)
  })

  return { bootReady }
}
