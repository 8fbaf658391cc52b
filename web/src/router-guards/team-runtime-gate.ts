/** Which team to use, and whether its server side is ready for it. */
import type { TeamSummary } from '@/store/team'
import { fetchTeamRuntime } from '@/lib/team-api'
import { PlatformApiError } from '@/lib/platform-api'
import { createGeneration, type IsCurrent } from '@/utils/generation'

export type RuntimeState = 'active' | 'provisioning' | 'failed' | 'missing' | 'unauthorized'
export type TeamAccess = RuntimeState | 'no-team'
export type GateDestination =
  'unauthorized' | 'create-team' | 'active' | 'team-provisioning' | 'onboarding' | 'proceed'
export type ReadRuntimeState = (teamId: string) => Promise<RuntimeState>
export type GateTeamStore = {
  teams: readonly TeamSummary[]
  currentTeamId: string
  setCurrentTeamId: (teamId: string) => Promise<void>
}

/**
 * Reads the state of a team's server side. An unclear answer counts as active: a passing fault must lock nobody out.
 */
export async function fetchRuntimeState(teamId: string): Promise<RuntimeState> {
  try {
    const { status } = await fetchTeamRuntime(teamId)
    const state = String(status ?? '').toUpperCase()
    if (state === 'READY') return 'active'
    if (state === 'FAILED') return 'failed'
    return state === 'PENDING' || state === 'PROVISIONING' ? 'provisioning' : 'missing'
  } catch (error) {
    const status = error instanceof PlatformApiError ? error.status : 0
    if (status === 401) return 'unauthorized'
    return status === 404 ? 'missing' : 'active'
  }
}

/** Returns the state of a team known to be ready at once, and reads it again behind the navigation. */
export function revalidateActiveRuntimeState(read: ReadRuntimeState) {
  const confirmed = new Set<string>()
  const running = new Set<string>()
  const generation = createGeneration()

  function record(teamId: string, state: RuntimeState, isCurrent: IsCurrent) {
    if (!isCurrent()) return
    if (state === 'active') confirmed.add(teamId)
    else if (state === 'unauthorized') confirmed.clear()
    else confirmed.delete(teamId)
  }

  async function revalidate(teamId: string) {
    if (running.has(teamId)) return
    running.add(teamId)
    const isCurrent = generation.begin()
    try {
      record(teamId, await read(teamId), isCurrent)
    } catch {
      // A failure changes nothing: the next navigation asks again.
    } finally {
      running.delete(teamId)
    }
  }

  async function readCached(teamId: string): Promise<RuntimeState> {
    if (confirmed.has(teamId)) {
      void revalidate(teamId)
      return 'active'
    }
    const isCurrent = generation.begin()
    const state = await read(teamId)
    record(teamId, state, isCurrent)
    return state
  }

  function clear() {
    generation.advance()
    confirmed.clear()
  }

  return Object.assign(readCached, { clear })
}

/** Takes the first usable team, the current one first, and makes it the current one. */
export async function resolveTeamRuntimeAccess(
  store: GateTeamStore,
  readRuntimeState: ReadRuntimeState,
): Promise<TeamAccess> {
  const ids = store.teams.map((team) => team.team_id).filter(Boolean)
  if (ids.length === 0) return 'no-team'
  const current = store.currentTeamId
  const ordered = ids.includes(current) ? [current, ...ids.filter((id) => id !== current)] : ids
  for (const teamId of ordered) {
    const state = await readRuntimeState(teamId)
    // The user has switched the team meanwhile, in another window: look at that one.
    if (store.currentTeamId !== current) return resolveTeamRuntimeAccess(store, readRuntimeState)
    // Who is in a team whose set-up has failed is told so, since it may go on costing. Nobody is led into one.
    if (state === 'missing' || (state === 'failed' && teamId !== current)) continue
    if (state !== 'unauthorized') await store.setCurrentTeamId(teamId)
    return state
  }
  return 'missing'
}

/** Whether the user owns the current team. A team entry without a role counts as owned. */
export function isCurrentTeamOwner(store: Pick<GateTeamStore, 'teams' | 'currentTeamId'>): boolean {
  const role = store.teams.find((team) => team.team_id === store.currentTeamId)?.role?.toUpperCase() ?? ''
  return !role || role.includes('OWNER')
}

export async function resolveTeamGate(
  store: GateTeamStore,
  readRuntimeState: ReadRuntimeState,
  { toOnboarding }: { toOnboarding: boolean },
): Promise<GateDestination> {
  const access = await resolveTeamRuntimeAccess(store, readRuntimeState)
  if (access === 'unauthorized' || access === 'active') return access
  if (access === 'missing' || access === 'no-team') return 'create-team'
  // An owner finishes setting up in the wizard while the team is provisioned; the others wait.
  if (access === 'failed' || !isCurrentTeamOwner(store)) return 'team-provisioning'
  return toOnboarding ? 'proceed' : 'onboarding'
}
