/**
 * The end of a sign-in: every store, cache and stream that holds something from the server resets on it. When a sign-in
 * has only expired, what the person typed or arranged stays, since they come back to it.
 */
import { removePersonsValues } from '@/utils/device-values'
import { clearKeptValues, onKeptValuesCleared } from '@/utils/kept-values'
import { endStoring, safeLocalGet, safeLocalRemove, safeLocalSet } from '@/utils/safe-storage'

export const AUTH_SESSION_CLEARED_EVENT = 'tavro:auth-session-cleared'
/** "logout" also when another person has signed in: the former one is gone for good. */
export type AuthSessionCleared = { reason: 'logout' | 'unauthorized' }

const SIGN_OUT_OWED_KEY = 'tavro:sign-out-owed'

/** Remembers whether the server has still to hear of a sign-out. */
export function oweSignOut(isOwed: boolean) {
  if (isOwed) safeLocalSet(SIGN_OUT_OWED_KEY, '1')
  else safeLocalRemove(SIGN_OUT_OWED_KEY)
}

/**
 * Until the server has heard of a sign-out, the old cookie must not sign the user in again. The desktop shell has
 * dropped that cookie, and would take the call for another sign-out.
 */
export const isSignOutOwed = () => !window.api && safeLocalGet(SIGN_OUT_OWED_KEY) !== null

export const notifyAuthSessionCleared = (reason: AuthSessionCleared['reason']) =>
  window.dispatchEvent(
    new CustomEvent<AuthSessionCleared>(AUTH_SESSION_CLEARED_EVENT, { detail: { reason } }),
  )

export function onAuthSessionCleared(callback: (detail: AuthSessionCleared) => void): () => void {
  const listener = (event: Event) => callback((event as CustomEvent<AuthSessionCleared>).detail)
  window.addEventListener(AUTH_SESSION_CLEARED_EVENT, listener)
  return () => window.removeEventListener(AUTH_SESSION_CLEARED_EVENT, listener)
}

/**
 * Removes all that is stored of the person, and loads `address` anew, so that nothing of them stays in memory either.
 * The other windows follow. Never resolves, since the page goes.
 */
export function forgetPerson(address: string): Promise<never> {
  removePersonsValues('local')
  clearKeptValues()
  leave(address)
  return new Promise(() => {})
}

/** The shared values are gone by now, and may be the next person's: a window that was suspended hears of it late. */
function leave(address: string) {
  removePersonsValues('session')
  endStoring()
  notifyAuthSessionCleared('logout')
  window.location.replace(address)
}

onKeptValuesCleared(() => leave('/'))
