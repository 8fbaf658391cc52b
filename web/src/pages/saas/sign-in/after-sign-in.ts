import { useRoute } from 'vue-router'
import { OAUTH_SIGNIN_PENDING_KEY, syncBrowserTimezone } from '@/store/auth/browser-timezone'
import { confirmPerson, expectAnotherPerson } from '@/store/auth/person'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { queryText } from '@/utils/query-values'
import { safeSessionRemove } from '@/utils/safe-storage'
import { usePageExit } from '../page-exit'
import { reportFailure } from './failures'

/** Where the person was going; the sign-in page itself is no place to return to. */
export function normalizedReturnTo(query: unknown): string | undefined {
  const address = queryText(query)
  if (!address.startsWith('/') || address.startsWith('//')) return undefined
  return address.includes('\\') || /^\/login(?![^/?#])/i.test(address) ? undefined : address
}

/** What follows once the user is signed in, whichever way. */
export function useAfterSignIn() {
  const route = useRoute()
  const teamStore = useTeamStore()
  const userStore = useUserStore()
  const { exiting, exitClass, leaveTo } = usePageExit()

  async function refreshPlatformUser() {
    expectAnotherPerson()
    await confirmPerson()
  }

  async function hasTeam(): Promise<boolean> {
    const teams = await teamStore.ensureLoaded(true)
    return teams.length > 0 && Boolean(teamStore.currentTeamId)
  }

  /** Tells whether it came to the end; the page may be left by then. */
  async function continueAfterAuth({ reportTimezone = false, silent = false }): Promise<boolean> {
    safeSessionRemove(OAUTH_SIGNIN_PENDING_KEY)
    const report = async (includeTeamAccount: boolean) => {
      if (reportTimezone) await syncBrowserTimezone({ includeTeamAccount })
    }
    try {
      await refreshPlatformUser()
      const returnTo = normalizedReturnTo(route.query.return_to)
      if (returnTo) {
        await report(reportTimezone && (await hasTeam().catch(() => false)))
        await leaveTo(returnTo)
        return true
      }
      const member = await hasTeam()
      await report(member)
      const withoutTeam = userStore.workspaceCreationAllowed ? 'create-team' : 'no-team'
      await leaveTo({ name: member ? 'home' : withoutTeam })
      return true
    } catch (failure) {
      if (!silent) reportFailure(failure, 'auth.loginFailed')
      return false
    }
  }

  return { exiting, exitClass, continueAfterAuth }
}
