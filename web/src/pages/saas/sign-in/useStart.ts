/*
 * Starts two things at once when the page is mounted: a check for a valid session and the reading
 * of the sign-in settings. A valid session leads on through the form's own lock; without one,
 * Google One Tap is started. The settings go straight into the refs of the form and of the
 * provider sign-in, and are read again while the server leaves them unanswered.
 */
import { onBeforeUnmount, onMounted, ref } from 'vue'
import { useRoute } from 'vue-router'
import {
  fetchEnabledOAuthProviders,
  fetchSaaSAuthConfig,
  isPlatformSessionValid,
} from '@/store/auth/auth-api'
import { OAUTH_SIGNIN_PENDING_KEY } from '@/store/auth/browser-timezone'
import { INVITE_TOKEN_STORAGE_KEY, resolveInvitationToken } from '@/lib/team-api'
import { toReturnToParam } from '@/lib/return-address'
import { safeSessionGet } from '@/utils/safe-storage'
import { firstText } from '@/utils/records'
import { reportFailure } from './failures'
import { isKnownProvider, type useProviderSignIn } from './useProviderSignIn'
import type { SignIn } from './useSignIn'

const RETRY_MS = 4000

/** Asks the server how to sign in, and leads on whoever already is. */
export function useStart(signIn: SignIn, providers: ReturnType<typeof useProviderSignIn>) {
  const route = useRoute()
  const bootReady = ref(false)
  let retry: ReturnType<typeof setTimeout> | undefined
  // Clearing the timer cannot stop a request that is under way, so what runs after an await looks
  // at this first.
  let left = false

  async function readSettings() {
    const [config, names] = await Promise.all([fetchSaaSAuthConfig(), fetchEnabledOAuthProviders()])
    signIn.loginMethod.value = config.loginMethod
    providers.oauthProviders.value = names.filter(isKnownProvider)
    bootReady.value = true
    // The server may want the other method.
    if (config.unanswered && !left) retry = setTimeout(() => void readSettings(), RETRY_MS)
  }

  async function redirectIfAlreadyLoggedIn(): Promise<boolean> {
    if (!(await isPlatformSessionValid())) return false
    // Skipped if the user has already submitted the form.
    await signIn.exclusively(async () => {
      // The time zone is reported only when the session storage holds the mark of a provider
      // sign-in.
      const reportTimezone = safeSessionGet(OAUTH_SIGNIN_PENDING_KEY) === '1'
      if (!left) await signIn.continueAfterAuth({ reportTimezone })
    })
    // True even if the lock skipped the redirect, so One Tap does not appear over a submitted
    // form.
    return true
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

  onMounted(async () => {
    // Not awaited, so a slow invitation does not hold up the form.
    if (toReturnToParam(route.query.return_to)?.startsWith('/invite/accept')) void prefillInvitationEmail()
    const [isSignedIn] = await Promise.all([redirectIfAlreadyLoggedIn(), readSettings()])
    if (!isSignedIn && !left) void providers.startGoogleOneTap()
  })
  onBeforeUnmount(() => {
    left = true
    clearTimeout(retry)
  })

  return { bootReady }
}
