/**
 * After an expired session the page stays loaded, and somebody else may sign in: they must see nothing of the
 * former person. The same person keeps everything.
 */
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { onAuthSessionCleared } from './auth-session'
import { fetchPlatformUser } from './platform-user'
import { clearQueryCache } from './query-cache-persistence'

let confirmed = false
let pending: Promise<void> | undefined

export function expectAnotherPerson() {
  confirmed = false
}

export function confirmPerson(): Promise<void> {
  if (confirmed) return Promise.resolve()
  pending ??= readPerson().finally(() => {
    pending = undefined
  })
  return pending
}

async function readPerson() {
  const person = await fetchPlatformUser()
  const userStore = useUserStore()
  const previous = userStore.userInfo.id
  if (previous && person.id && previous !== person.id) {
    userStore.clearUserInfo()
    useTeamStore().reset()
    clearQueryCache()
  }
  userStore.acceptPlatformUser(person)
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
