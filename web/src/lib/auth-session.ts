/**
 * The end of a sign-in: every store, cache and stream that holds something of the user resets on it. When a sign-in has
 * only expired, what the user typed or arranged stays, since they come back to it.
 */
import { clearKeptValues } from '@/utils/kept-values'
import { endStoring, storeLocal } from '@/utils/kept-storage'
import { safeLocalGet, safeSessionRemove } from '@/utils/safe-storage'

export const AUTH_SESSION_CLEARED_EVENT = 'tavro:auth-session-cleared'
/** "logout" also when another user has signed in: the former one is gone for good. */
export type AuthSessionCleared = { reason: 'logout' | 'unauthorized' }

const USER_SCOPED_STORAGE_KEYS = [
  'chat-bot-id',
  'chat-bot-route',
  'chat-session-id',
  'chat-explicit-selection',
  'chat-draft-intent',
  'chat-input-drafts',
  'chat-input-draft-owners',
  'chat-unsent-inputs',
  'chat-composer-choices',
  'pinned-bot-ids',
  'bot-order',
  'workspace-working-workdir',
  'tavro:workbench:v1',
  'workspace-layout',
  'tavro:query-cache',
]

const SIGN_OUT_OWED_KEY = 'tavro:sign-out-owed'

/** Remembers whether the server has still to hear of a sign-out. */
export const oweSignOut = (isOwed: boolean) => storeLocal(SIGN_OUT_OWED_KEY, isOwed ? '1' : null)

/**
 * Until the server has heard of a sign-out, the old cookie must not sign the user in again. The desktop shell has
 * dropped that cookie, and would take the call for another sign-out.
 */
export const isSignOutOwed = () => !window.api && safeLocalGet(SIGN_OUT_OWED_KEY) !== null

let otherWindows: BroadcastChannel | undefined

export function notifyAuthSessionCleared(reason: AuthSessionCleared['reason']) {
  if (reason === 'logout') {
    for (const key of USER_SCOPED_STORAGE_KEYS) {
      storeLocal(key, null)
      safeSessionRemove(key)
    }
    clearKeptValues()
    otherWindows?.postMessage(reason)
  }
  tellThisWindow(reason)
}

const tellThisWindow = (reason: AuthSessionCleared['reason']) =>
  window.dispatchEvent(
    new CustomEvent<AuthSessionCleared>(AUTH_SESSION_CLEARED_EVENT, { detail: { reason } }),
  )

/**
 * Ends a sign-in in all windows of a browser together: a window that still showed the former person's text would store
 * it again, for the next person to find. `leave` is called in each window that has only heard of it.
 */
export function followOtherWindows(leave: () => void) {
  otherWindows = new BroadcastChannel('tavro:person-forgotten')
  otherWindows.addEventListener('message', () => {
    // Remove only this window's own values. The shared ones are gone already, and may be the next person's by now: a
    // window that was suspended hears of it late.
    for (const key of USER_SCOPED_STORAGE_KEYS) safeSessionRemove(key)
    endStoring()
    tellThisWindow('logout')
    leave()
  })
}

export function onAuthSessionCleared(callback: (detail: AuthSessionCleared) => void): () => void {
  const listener = (event: Event) => callback((event as CustomEvent<AuthSessionCleared>).detail)
  window.addEventListener(AUTH_SESSION_CLEARED_EVENT, listener)
  return () => window.removeEventListener(AUTH_SESSION_CLEARED_EVENT, listener)
}

/** Calls back when what a person typed or arranged on this device has to go. */
export const onPersonForgotten = (callback: () => void) =>
  onAuthSessionCleared(({ reason }) => {
    if (reason === 'logout') callback()
  })
