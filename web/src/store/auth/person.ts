/**
 * After an expired session the page stays loaded, and somebody else may sign in: they must see nothing of the
 * former person. The same person keeps everything.
 */
import { useChatSelectionStore } from '@/store/chat-selection'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { notifyAuthSessionCleared, onAuthSessionCleared } from '@/lib/auth-session'
import { fetchPlatformUser } from '@/lib/platform-user'
import { clearQueryCache } from '@/lib/query-cache-persistence'

let confirmed = false
let pending: Promise<void> | undefined

export function expectAnotherPerson() {
  confirmed = false
  // An answer that is still on its way was meant for the former session.
  pending = undefined
}

export function confirmPerson(): Promise<void> {
  if (confirmed) return Promise.resolve()
  if (pending) return pending
  const read: Promise<void> = readPerson(() => read === pending).finally(() => {
    if (read === pending) pending = undefined
  })
  pending = read
  return read
}

async function readPerson(isCurrent: () => boolean) {
  const person = await fetchPlatformUser()
  if (!isCurrent()) return confirmPerson()
  const userStore = useUserStore()
  const previous = userStore.userInfo.id
  if (previous && person.id && previous !== person.id) {
    // Drafts, pins and every store that holds something of the former person go with the event.
    notifyAuthSessionCleared('logout')
    userStore.clearUserInfo()
    useTeamStore().reset()
    clearQueryCache()
  }
  userStore.acceptPlatformUser(person)
  useChatSelectionStore().restoreBot(person.id)
  confirmed = true
}

/** Call once, when the stores exist. */
export function followAuthSession() {
  onAuthSessionCleared(() => {
    expectAnotherPerson()
    useUserStore().invalidateMe()
    useTeamStore().reset({ preserveCurrentTeam: true })
  })
}
