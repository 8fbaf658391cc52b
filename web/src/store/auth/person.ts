/** Knows who is signed in. After an expired sign-in it may be another person: they must see nothing of the former one. */
import { useChatSelectionStore } from '@/store/chat-selection'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { forgetPerson, onAuthSessionCleared } from '@/lib/auth-session'
import { fetchPlatformUser } from '@/lib/platform-user'
import { createGeneration } from '@/utils/generation'
import { keepValue, readKeptValue } from '@/utils/kept-values'

/** Whose texts are kept. After a kill, the disk may have these texts, but not yet the `user` of local storage. */
const OWNER = 'owner'

const signIns = createGeneration()
let confirming: Promise<void> | undefined

/** Call it when a sign-in has begun or ended: from then on, the server is asked anew who is there. */
export function expectPerson() {
  signIns.advance()
  confirming = undefined
}

/**
 * Asks the server once for each sign-in who is there. For another person than before, the page starts anew at `address`,
 * and this never resolves.
 */
export function confirmPerson(address = '/'): Promise<void> {
  if (confirming) return confirming
  const isCurrent = signIns.begin()
  const reading = readPerson(address, isCurrent)
  reading.catch(() => isCurrent() && (confirming = undefined))
  return (confirming = reading)
}

async function readPerson(address: string, isCurrent: () => boolean) {
  const person = await fetchPlatformUser()
  if (!isCurrent()) return confirmPerson(address)
  const user = useUserStore()
  const isAnother = (id: unknown) => !!id && !!person.id && id !== person.id
  if (isAnother(user.userInfo.id) || isAnother(readKeptValue(OWNER))) {
    // The shell's window has one address only.
    await forgetPerson(window.api ? '/' : address)
  }
  keepValue(OWNER, person.id)
  user.acceptPlatformUser(person)
  // Without a team, the chat would ask for the bot forever.
  if (useTeamStore().currentTeamId) useChatSelectionStore().restoreBot(person.id)
}

/** Call once, when the stores exist. */
export function followAuthSession() {
  onAuthSessionCleared(() => {
    expectPerson()
    useUserStore().invalidateMe()
    useTeamStore().reset({ preserveCurrentTeam: true })
  })
}
