import { useEventListener } from '@vueuse/core'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import {
  CURRENT_TEAM_STORAGE_KEY,
  currentTeamId,
  onTeamRefused,
  platformFetchUnscoped,
} from '@/lib/api-client'
import { apiErrorReason } from '@/lib/api-error'
import { apiErrorFromResponse } from '@/lib/api-error-text'
import {
  clientPlatformError,
  jsonBody,
  platformApiErrorFromResponse,
  startReadLimit,
} from '@/lib/platform-api'
import { clearQueryCache } from '@/lib/query-cache-persistence'
import { TEAM_ROLE_OWNER } from '@/lib/team-api'
import { asRecord, firstText, isRecord, optionalText } from '@/utils/records'
import { createGeneration, type IsCurrent } from '@/utils/generation'
import { safeLocalGet } from '@/utils/safe-storage'

export type TeamSummary = {
  team_id: string
  name?: string
  slug?: string
  avatar_url?: string
  description?: string
  role?: string
}
export type TeamProfile = { name?: string; avatar_url?: string; description?: string }

const PROFILE_SAVE_TIMEOUT_MS = 10_000

/** What else happens when the current team changes. `startChat` sets it, so that this store needs no chat. */
let afterTeamSwitch: (teamId: string) => Promise<void> = async () => {}
export function onTeamSwitch(effects: typeof afterTeamSwitch) {
  afterTeamSwitch = effects
}

function summaryOf(value: unknown, role?: unknown): TeamSummary {
  const team = asRecord(value)
  return {
    team_id: firstText(team.team_id),
    name: optionalText(team.name),
    slug: optionalText(team.slug),
    avatar_url: optionalText(team.avatar_url),
    description: optionalText(team.description),
    role: optionalText(role),
  }
}

const teamPath = (teamId: string) => `/teams/${encodeURIComponent(teamId)}`

export const useTeamStore = defineStore('team', () => {
  const teams = ref<TeamSummary[]>([])
  const loaded = ref(false)
  const loading = ref(false)
  let pendingLoad: Promise<TeamSummary[]> | undefined
  const signIn = createGeneration()

  function ensureLoaded(force = false): Promise<TeamSummary[]> {
    // A list without the current team is older than that team, which another tab has made or joined since.
    const isComplete = loaded.value && (!currentTeamId.value || isMine(currentTeamId.value))
    if (isComplete && !force) return Promise.resolve(teams.value)
    if (!force || !pendingLoad) return loadTeams()
    // The load under way may have been answered before the caller's change, so load again after it.
    const isCurrent = signIn.begin()
    const loadAgain = () => (isCurrent() ? loadTeams() : teams.value)
    return pendingLoad.then(loadAgain, loadAgain)
  }

  function loadTeams(): Promise<TeamSummary[]> {
    if (pendingLoad) return pendingLoad
    loading.value = true
    const isCurrent = signIn.begin()
    const load = readTeams(isCurrent).finally(() => {
      if (!isCurrent()) return
      loading.value = false
      pendingLoad = undefined
    })
    pendingLoad = load
    return load
  }

  /** Forgets a list that is still under way: it was read before what has just changed. */
  function dropPendingLoad() {
    signIn.advance()
    pendingLoad = undefined
    loading.value = false
  }

  async function readTeams(isCurrent: IsCurrent): Promise<TeamSummary[]> {
    const formerTeamId = currentTeamId.value
    const response = await platformFetchUnscoped('/teams', startReadLimit())
    if (!response.ok) throw await apiErrorFromResponse(response, `teams fetch failed: ${response.status}`)
    const answer: unknown = await response.json()
    // Read as an empty record, it would say that the person has no team.
    if (!isRecord(answer)) throw new SyntaxError('The list of teams is no record')
    const { teams: items } = answer
    // The request was made before a sign-out: these are the former user's teams.
    if (!isCurrent()) return teams.value
    // Another tab has switched the team meanwhile, perhaps to a new one that this answer lacks.
    if (currentTeamId.value !== formerTeamId) return readTeams(isCurrent)
    const isSwitch = isMine(currentTeamId.value)
    teams.value = (Array.isArray(items) ? items : [])
      .map((item) => summaryOf(asRecord(item).team, asRecord(item).role))
      .filter((team) => team.team_id)
    loaded.value = true
    const next = isMine(currentTeamId.value) ? currentTeamId.value : (teams.value[0]?.team_id ?? '')
    if (next === currentTeamId.value) return teams.value
    // `switchTo` also resets the chat. At a start there is nothing to reset, unless no team is left: then the chat would
    // go on asking for bots.
    if (isSwitch || !next) await switchTo(next)
    else {
      // What was kept since the last start is the former team's.
      if (currentTeamId.value) clearQueryCache()
      currentTeamId.value = next
    }
    return teams.value
  }

  onTeamRefused(() => {
    ensureLoaded(true).catch((error: unknown) => console.warn('[team] reading the list failed', error))
  })

  const isMine = (teamId: string) => teams.value.some((team) => team.team_id === teamId)

  /** Adds a team whose membership the server has just confirmed, even when the list can't be read again. */
  async function confirmMembership(team: TeamSummary) {
    teams.value = isMine(team.team_id)
      ? teams.value.map((each) => (each.team_id === team.team_id ? { ...each, ...team } : each))
      : [...teams.value, team]
    const isCurrent = signIn.begin()
    try {
      await ensureLoaded(true)
    } catch (error) {
      console.warn('[team] reading the list again failed', error)
      // One known team is enough to go on with. Unless the list counts as loaded, the route guard asks for a sign-in.
      if (isCurrent()) loaded.value = true
    }
  }

  async function createTeam({ name, slug = '' }: { name: string; slug?: string }): Promise<TeamSummary> {
    const response = await platformFetchUnscoped('/teams', jsonBody('POST', { name, slug }))
    if (!response.ok) throw await platformApiErrorFromResponse(response)
    const team = summaryOf(asRecord(await response.json()).team, TEAM_ROLE_OWNER)
    if (team.team_id) teams.value = [...teams.value, team]
    return team
  }

  async function setCurrentTeamId(next: string) {
    const teamId = next.trim()
    if (teamId && teamId !== currentTeamId.value) await switchTo(teamId)
  }

  async function switchTo(teamId: string) {
    currentTeamId.value = teamId
    await afterTeamSwitch(teamId)
  }

  // All browser tabs share the team. A tab that changed only its request header would show one and write to another.
  function followOtherTab({ key, oldValue }: StorageEvent) {
    // Signing in or out resets the page by itself.
    if (key !== CURRENT_TEAM_STORAGE_KEY || !oldValue || !loaded.value) return
    // The user's last team is gone: the start page decides where to go.
    const teamId = safeLocalGet(key)
    if (!teamId) return window.location.replace('/')
    Promise.all([switchTo(teamId), ensureLoaded(true)]).catch((error: unknown) =>
      console.warn('[team] following another tab failed', error),
    )
  }
  useEventListener(window, 'storage', followOtherTab)

  async function updateTeamProfile({ teamId, ...profile }: TeamProfile & { teamId: string }) {
    const given = Object.fromEntries(Object.entries(profile).filter(([, value]) => value !== undefined))
    if (Object.keys(given).length === 0) throw clientPlatformError(400)
    const response = await platformFetchUnscoped(teamPath(teamId), {
      ...jsonBody('PATCH', given),
      signal: AbortSignal.timeout(PROFILE_SAVE_TIMEOUT_MS),
    })
    if (!response.ok) throw await platformApiErrorFromResponse(response)
    const role = teams.value.find((team) => team.team_id === teamId)?.role
    const saved = summaryOf(asRecord(await response.json()).team, role)
    dropPendingLoad()
    const team = { ...saved, team_id: saved.team_id || teamId }
    teams.value = teams.value.map((each) => (each.team_id === teamId ? team : each))
    return team
  }

  const deleteTeam = (teamId: string) => endMembership(teamId, teamPath(teamId))
  const leaveTeam = (teamId: string, userId: string) =>
    endMembership(teamId, `${teamPath(teamId)}/members/${encodeURIComponent(userId)}`)

  async function endMembership(teamId: string, path: string) {
    try {
      const response = await platformFetchUnscoped(path, { method: 'DELETE' })
      if (!response.ok && response.status !== 404) throw await platformApiErrorFromResponse(response)
    } catch (error) {
      // The membership has ended already: another user was faster, or the answer to an earlier try was lost.
      if (apiErrorReason(error) !== 'NOT_TEAM_MEMBER') throw error
    }
    dropPendingLoad()
    teams.value = teams.value.filter((team) => team.team_id !== teamId)
    if (currentTeamId.value === teamId) await switchTo(teams.value[0]?.team_id ?? '')
  }

  function reset({ preserveCurrentTeam = false } = {}) {
    dropPendingLoad()
    loaded.value = false
    teams.value = []
    if (!preserveCurrentTeam) currentTeamId.value = ''
  }

  return {
    teams,
    loaded,
    loading,
    currentTeamId,
    ensureLoaded,
    confirmMembership,
    createTeam,
    setCurrentTeamId,
    updateTeamProfile,
    deleteTeam,
    leaveTeam,
    reset,
  }
})
