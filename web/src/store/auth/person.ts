/**
 * Keeps one person's data from the next. After an expired session the page stays loaded, and another person may sign
 * in: they must see nothing of the former one. The same person keeps everything.
 */
import type { ShellApi } from '@shared/bridge'
import { useChatSelectionStore } from '@/store/chat-selection'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { apiErrorStatus } from '@/lib/api-error'
import { followOtherWindows, notifyAuthSessionCleared, onAuthSessionCleared } from '@/lib/auth-session'
import { fetchPlatformUser, type PlatformUser } from '@/lib/platform-user'
import { clearQueryCache } from '@/lib/query-cache-persistence'
import { storeLocal } from '@/utils/kept-storage'
import { safeLocalGet } from '@/utils/safe-storage'

/** "1" from the end of a session until it is known who has signed in: a sign-in may reload the page in between. */
const PERSON_UNKNOWN_KEY = 'tavro:person-unknown'

let mayBeAnother = false
let confirmed = false
let pending: Promise<void> | undefined

export function expectAnotherPerson() {
  mayBeAnother = true
  storeLocal(PERSON_UNKNOWN_KEY, '1')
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
  const userStore = useUserStore()
  let person: PlatformUser
  try {
    person = await fetchPlatformUser()
  } catch (failure) {
    // Nobody else can have signed in since: go on with the known user. The next navigation asks again.
    if (isCurrent() && !mayBeAnother && userStore.userInfo.id && apiErrorStatus(failure) !== 401) return
    throw failure
  }
  if (!isCurrent()) return confirmPerson()
  const previous = userStore.userInfo.id
  const isAnother = Boolean(previous && person.id && previous !== person.id)
  if (isAnother) {
    // Drafts, pins and every store that holds something of the former person go with the event.
    notifyAuthSessionCleared('logout')
    userStore.clearUserInfo()
    useTeamStore().reset()
    clearQueryCache()
  }
  userStore.acceptPlatformUser(person)
  useChatSelectionStore().restoreBot(person.id)
  confirmed = true
  mayBeAnother = false
  storeLocal(PERSON_UNKNOWN_KEY, null)
  if (isAnother && window.api) await startAnew(window.api)
}

/** Deletes the former person's data, which stays readable in the desktop browser's files. Shows nothing until then. */
async function startAnew({ desktop }: ShellApi) {
  await desktop.forgetPerson('/')
  window.location.replace('/')
  await new Promise(() => {})
}

/** Follows the ends of sessions, also in other windows. Call once, when the stores exist. */
export function followAuthSession() {
  mayBeAnother = safeLocalGet(PERSON_UNKNOWN_KEY) === '1'
  onAuthSessionCleared(() => {
    expectAnotherPerson()
    useUserStore().invalidateMe()
    useTeamStore().reset({ preserveCurrentTeam: true })
  })
  followOtherWindows(() => {
    useUserStore().clearUserInfo()
    clearQueryCache()
    window.location.replace('/')
  })
}
