/*
 * Sends made-up people through the real desktop routes and guards in a memory router and checks
 * the address where they end. `open` turns a person into a team store and server answers, and the
 * table lists address, person and expected end. The last two tests call the team functions
 * directly, because they depend on what happens while a state is being read.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { createAppRoutes } from '@/routes'
import { createDesktopRouteGuard } from './desktop-route-guard'
import { createPatientGuard } from './patient-guard'
import {
  resolveTeamGate,
  resolveTeamRuntimeAccess,
  revalidateActiveRuntimeState,
  type RuntimeState,
} from './team-runtime-gate'

vi.mock('@/routes/page-loaders')

/**
 * The patient guard turns status 401 into the sign-in page. Another failure would be repeated, and
 * `open` would not return.
 */
const unauthorized = { status: 401 }

type Person = {
  signedIn?: boolean
  signedOutOffline?: boolean
  mayCreateTeams?: boolean
  onboarded?: boolean
  role?: string
  teams?: Record<string, RuntimeState>
}

/** Opens an address as the given person and tells where they end, after every redirect. */
async function open(address: string, person: Person) {
  // Without further details, the person is a signed-in owner of one active team who has finished
  // the wizard, so a row names just what differs.
  const { signedIn = true, mayCreateTeams = false, onboarded = true, role = 'TEAM_ROLE_OWNER' } = person
  const states = person.teams ?? { t1: 'active' }
  const teams = Object.keys(states).map((team_id) => ({ team_id, role }))
  const store = {
    teams,
    currentTeamId: teams[0]?.team_id ?? '',
    setCurrentTeamId: async (id: string) => void (store.currentTeamId = id),
    async ensureLoaded() {
      if (!signedIn) throw unauthorized
      return teams
    },
  }
  const router = createRouter({ history: createMemoryHistory(), routes: createAppRoutes('desktop') })
  let steps = 0
  // A redirect from a guard runs the guards again, so two rules that send the user back and forth
  // fail on the ninth pass instead of looping. This is a guard of its own because the patient
  // guard would catch an error from its decision and try again.
  router.beforeEach(() => {
    if (++steps > 8) throw new Error('redirect storm')
  })
  router.beforeEach(
    createPatientGuard(
      createDesktopRouteGuard({
        isDev: false,
        ensureOnboarding: async () => onboarded,
        hasOnboardingInProgress: () => false,
        isSignOutOwed: () => person.signedOutOffline === true,
        confirmPerson: async () => {},
        fetchPlatformUser: async () => {
          if (!signedIn) throw unauthorized
          return { team_creation_allowed: mayCreateTeams } as never
        },
        fetchRuntimeState: async (teamId) => states[teamId]!,
        resolveTeamGate,
        resolveTeamRuntimeAccess,
        useTeamStore: () => store,
        useUserStore: () => ({ setWorkspaceCreationAllowed() {} }),
      }),
    ),
  )
  await router.push(address)
  return { at: router.currentRoute.value.fullPath, team: store.currentTeamId }
}

beforeEach(() => setActivePinia(createPinia()))

const missing = { t1: 'missing' } as const
// The first team is the current one. That is why a failed `t1` beside an active `t2` ends on the
// provisioning page: a failed team is skipped only when it isn't the current one. Billing and
// people open even then, since they are let through before the team's state is read.
it.each<[string, Person, string]>([
  ['/', {}, '/'],
  ['/settings', {}, '/settings/bots'],
  ['/bot/mira/123', { signedIn: false }, '/login?return_to=/bot/mira/123'],
  ['/create-team', { signedIn: false }, '/login?return_to=/create-team'],
  ['/providers/connect#payload=key', { signedIn: false }, '/login'],
  ['/login', { signedIn: false }, '/login'],
  ['/', { signedOutOffline: true }, '/login'],
  ['/', { teams: {} }, '/no-team'],
  ['/', { teams: {}, mayCreateTeams: true }, '/create-team'],
  ['/', { teams: missing }, '/no-team'],
  ['/', { teams: missing, mayCreateTeams: true }, '/create-team'],
  ['/create-team', { teams: missing }, '/no-team'],
  ['/create-team', { mayCreateTeams: true }, '/'],
  ['/create-team?intent=new', { mayCreateTeams: true }, '/create-team?intent=new'],
  ['/create-team?intent=new', {}, '/'],
  ['/', { teams: { t1: 'provisioning' } }, '/onboarding'],
  ['/create-team', { teams: { t1: 'provisioning' } }, '/onboarding'],
  ['/', { teams: { t1: 'provisioning' }, role: 'TEAM_ROLE_MEMBER' }, '/team-provisioning'],
  ['/bot/mira', { teams: { t1: 'failed', t2: 'active' } }, '/team-provisioning'],
  ['/create-team', { teams: { t1: 'failed' }, mayCreateTeams: true }, '/team-provisioning'],
  ['/settings/billing', { teams: { t1: 'failed' } }, '/settings/billing'],
  ['/settings/people', { teams: { t1: 'failed' } }, '/settings/people'],
  ['/', { onboarded: false }, '/onboarding'],
  ['/onboarding', {}, '/'],
  ['/Dev/x', {}, '/'],
])('%s for %o ends on %s', async (address, person, expected) => {
  expect((await open(address, person)).at).toBe(expected)
})

it('switches to a team that works', async () => {
  // The current team `gone` is missing and `broken` has failed without being current, so both are
  // skipped.
  expect(await open('/', { teams: { gone: 'missing', broken: 'failed', ready: 'active' } })).toEqual({
    at: '/',
    team: 'ready',
  })
})

it('stays with the team that another window has switched to meanwhile', async () => {
  const store = {
    teams: [{ team_id: 'north' }, { team_id: 'south' }],
    currentTeamId: 'north',
    setCurrentTeamId: async (id: string) => void (store.currentTeamId = id),
  }
  // The switch happens while the state of `north` is being read. Its answer is dropped and the
  // search starts over with `south`; otherwise `north` would be made current again.
  await resolveTeamRuntimeAccess(store, async () => {
    store.currentTeamId = 'south'
    return 'active'
  })
  expect(store.currentTeamId).toBe('south')
})

it('answers for a ready team at once, and asks again until somebody signs out', async () => {
  const answers: RuntimeState[] = ['active', 'missing', 'active']
  const read = revalidateActiveRuntimeState(async () => answers.shift()!)
  expect(await read('t')).toBe('active')
  expect(await read('t')).toBe('active')
  // The second read answered from memory and fetched `missing` behind the scenes. Once that is
  // recorded, the third read has to wait for the server and takes the last answer.
  await Promise.resolve()
  expect(await read('t')).toBe('active')
  expect(answers).toEqual([])
})
