/**
 * The end of a sign-in: every store, cache and stream that holds something of the user resets on it. A sign-in that has
 * only expired takes nothing that the person typed or arranged, since they come back to it.
 */
import { clearKeptValues } from '@/utils/kept-values'
import { safeLocalRemove, safeSessionRemove } from '@/utils/safe-storage'

export const AUTH_SESSION_CLEARED_EVENT = 'tavro:auth-session-cleared'
/** "logout" also when somebody else has signed in: the former person is gone for good. */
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

let otherWindows: BroadcastChannel | undefined

export function notifyAuthSessionCleared(reason: AuthSessionCleared['reason']) {
  if (reason === 'logout') {
    for (const key of USER_SCOPED_STORAGE_KEYS) {
      safeLocalRemove(key)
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
 * A person leaves all windows of a browser together: one that still showed their text would store it again, for the next
 * person to find. `leave` is called in each window that has only heard of it.
 */
export function followOtherWindows(leave: () => void) {
  otherWindows = new BroadcastChannel('tavro:person-forgotten')
  otherWindows.addEventListener('message', () => {
    // What all windows share is removed already, and may be the next person's by now.
    for (const key of USER_SCOPED_STORAGE_KEYS) safeSessionRemove(key)
    tellThisWindow('logout')
    leave()
  })
}

export function onAuthSessionCleared(callback: (detail: AuthSessionCleared) => void): () => void {
  const listener = (event: Event) => callback((event as CustomEvent<AuthSessionCleared>).detail)
  window.addEventListener(AUTH_SESSION_CLEARED_EVENT, listener)
  return () => window.removeEventListener(AUTH_SESSION_CLEARED_EVENT, listener)
}

/** For what a person typed or arranged on this device. */
export const onPersonForgotten = (callback: () => void) =>
  onAuthSessionCleared(({ reason }) => {
    if (reason === 'logout') callback()
  })
