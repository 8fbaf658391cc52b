/** Decides before every navigation whether the route may open, or where the user goes instead. */
import type { RouteLocationNormalized, RouteLocationRaw } from 'vue-router'
import type { PlatformUser } from '@/lib/platform-user'
import { buildLoginRedirect, normalizeRoutePath } from '@/lib/return-address'
import type { TeamSummary } from '@/store/team'
import { isAtOrBelow } from '@/utils/paths'
import type {
  GateTeamStore,
  ReadRuntimeState,
  resolveTeamGate,
  resolveTeamRuntimeAccess,
} from './team-runtime-gate'

export type DesktopRouteGuardDeps = {
  isDev: boolean
  ensureOnboarding: () => Promise<boolean>
  hasOnboardingInProgress: () => boolean
  /** Whether the server has still to hear of a sign-out. The sign-in page tells it. */
  isSignOutOwed: () => boolean
  /** Makes sure that the page belongs to the person who is signed in now. Another one's starts anew at the address. */
  confirmPerson: (address: string) => Promise<void>
  fetchPlatformUser: () => Promise<PlatformUser>
  fetchRuntimeState: ReadRuntimeState
  resolveTeamRuntimeAccess: typeof resolveTeamRuntimeAccess
  resolveTeamGate: typeof resolveTeamGate
  useTeamStore: () => GateTeamStore & { ensureLoaded: (force?: boolean) => Promise<readonly TeamSummary[]> }
  useUserStore: () => { setWorkspaceCreationAllowed: (allowed: boolean) => void }
}
type GuardResult = true | RouteLocationRaw

/** Routes that work without a team, some of them without a sign-in. */
const ALWAYS_OPEN = ['login', 'invite-accept', 'no-team', 'desktop-not-found']
/** Routes that work in a team that can't be used yet, or never: it can be paid for, cancelled and deleted. */
const OPEN_BEFORE_READY = [
  'team-provisioning',
  'plans',
  'billing',
  'billing-checkout-return',
  'billing-invoice-document',
  'people',
]

async function isTeamCreationAllowed(
  deps: Pick<DesktopRouteGuardDeps, 'fetchPlatformUser' | 'useUserStore'>,
): Promise<boolean> {
  const { team_creation_allowed: allowed } = await deps.fetchPlatformUser()
  deps.useUserStore().setWorkspaceCreationAllowed(allowed)
  return allowed
}

/** Throws when the server doesn't answer: that must not sign the user out. */
export function createDesktopRouteGuard(deps: DesktopRouteGuardDeps) {
  return async function desktopRouteGuard(to: RouteLocationNormalized): Promise<GuardResult> {
    const path = normalizeRoutePath(to.path)
    const name = String(to.name ?? '')
    if (isAtOrBelow(path, '/dev')) return deps.isDev || { path: '/' }
    if (path === '/connect' || isAtOrBelow(path, '/oauth') || ALWAYS_OPEN.includes(name)) return true
    if (deps.isSignOutOwed()) return buildLoginRedirect(to.fullPath)

    const creationAllowed = to.meta.requiresPlatformSession === true && (await isTeamCreationAllowed(deps))
    if (name === 'create-team') return guardTeamCreation(to, creationAllowed)

    const teamStore = deps.useTeamStore()
    const [teams] = await Promise.all([teamStore.ensureLoaded(), deps.confirmPerson(to.fullPath)])
    if (!teamStore.currentTeamId || teams.length === 0) return withoutTeam()
    if (OPEN_BEFORE_READY.includes(name)) return true

    // What this reads is needed below, and doesn't depend on the team's state.
    void deps.ensureOnboarding()
    const toOnboarding = path === '/onboarding'
    const destination = await deps.resolveTeamGate(teamStore, deps.fetchRuntimeState, { toOnboarding })
    if (destination === 'proceed') return true
    if (destination === 'unauthorized') return buildLoginRedirect(to.fullPath)
    if (destination === 'create-team') return withoutTeam()
    if (destination !== 'active') return { name: destination }

    if (toOnboarding) {
      return deps.hasOnboardingInProgress() || !(await deps.ensureOnboarding()) || { name: 'home' }
    }
    return (await deps.ensureOnboarding()) || { name: 'onboarding' }
  }

  async function withoutTeam(): Promise<RouteLocationRaw> {
    return { name: (await isTeamCreationAllowed(deps)) ? 'create-team' : 'no-team' }
  }

  async function guardTeamCreation(to: RouteLocationNormalized, allowed: boolean): Promise<GuardResult> {
    const teamStore = deps.useTeamStore()
    await teamStore.ensureLoaded(true)
    if (allowed && to.query.intent === 'new') return true
    const access = await deps.resolveTeamRuntimeAccess(teamStore, deps.fetchRuntimeState)
    if (access === 'unauthorized') return buildLoginRedirect(to.fullPath)
    if (access === 'active') return { name: 'home' }
    // Home knows whether this user sets the team up or only waits for it.
    if (access === 'provisioning' || access === 'failed')
      return { name: allowed ? 'team-provisioning' : 'home' }
    // Home would send a user without a usable team straight back here.
    return allowed || { name: 'no-team' }
  }
}
