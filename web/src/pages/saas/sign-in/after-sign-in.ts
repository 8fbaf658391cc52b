import { useRoute, useRouter } from 'vue-router'
import { toReturnToParam } from '@/lib/return-address'
import { OAUTH_SIGNIN_PENDING_KEY, syncBrowserTimezone } from '@/store/auth/browser-timezone'
import { confirmPerson, expectPerson } from '@/store/auth/person'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { safeSessionRemove, safeSessionSet } from '@/utils/safe-storage'
import { usePageExit } from '../page-exit'
import { reportFailure } from './failures'

/** What follows once the user is signed in, whichever way. */
export function useAfterSignIn() {
  const route = useRoute()
  const router = useRouter()
  const teamStore = useTeamStore()
  const userStore = useUserStore()
  const { exiting, exitClass, leaveTo } = usePageExit()

  /** Such an address was left behind by an expired sign-in; a link to a chat names the chat too. */
  function namesOnlyBot(address: string) {
    const { name, params, query } = router.resolve(address)
    return name === 'bot' && !params.sessionId && Object.keys(query).length === 0
  }

  async function hasTeam(): Promise<boolean> {
    const teams = await teamStore.ensureLoaded(true)
    return teams.length > 0 && Boolean(teamStore.currentTeamId)
  }

  async function continueAfterAuth({
    reportTimezone = false,
    onFailure = (failure: unknown) => reportFailure(failure, 'auth.loginFailed'),
  }) {
    // For another person the page starts anew, and reports the time zone then.
    if (reportTimezone) safeSessionSet(OAUTH_SIGNIN_PENDING_KEY, '1')
    try {
      const returnTo = toReturnToParam(route.query.return_to)
      expectPerson()
      const [member] = await Promise.all([
        returnTo ? hasTeam().catch(() => false) : hasTeam(),
        // Each person comes back to their own bot.
        confirmPerson(returnTo && !namesOnlyBot(returnTo) ? returnTo : '/'),
      ])
      safeSessionRemove(OAUTH_SIGNIN_PENDING_KEY)
      if (reportTimezone) void syncBrowserTimezone({ includeTeamAccount: member })
      const withoutTeam = userStore.workspaceCreationAllowed ? 'create-team' : 'no-team'
      await leaveTo(returnTo ?? { name: member ? 'home' : withoutTeam })
    } catch (failure) {
      onFailure(failure)
    }
  }

  return { exiting, exitClass, continueAfterAuth }
}
