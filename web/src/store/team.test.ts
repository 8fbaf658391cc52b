/*
 * Checks how the team store keeps its list and the current team right when answers come late, get
 * lost, or are overtaken by another window. A small server stands in for fetch, changes its own
 * state at once and can hold its answers back. Tests typically load the list, hold or change
 * something, let a second event pass, and then compare the store with what the server knows.
 */
import { PiniaColada, useQueryCache } from '@pinia/colada'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, watch } from 'vue'
import { CURRENT_TEAM_STORAGE_KEY as key, currentTeamId, platformFetch } from '@/lib/api-client'
import { createQueryCachePersistencePlugin } from '@/lib/query-cache-persistence'
import { useTeamStore } from './team'
import { useUserStore } from './user'

const answer = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status })

/** A server that may hold its answers back, though it has done what they tell. */
function createServer(...teams: string[]) {
  const world = { teams, role: 'TEAM_ROLE_MEMBER', held: Promise.resolve() }
  vi.stubGlobal('fetch', async (input: unknown, { method = 'GET' }: RequestInit = {}) => {
    const path = String(input)
    // A team is recognised only while it is still in the list. A second DELETE for the same team
    // therefore falls through to the 403 refusal below.
    const team = world.teams.find((id) => path.includes(id))
    if (method === 'DELETE' && team) world.teams = world.teams.filter((id) => id !== team)
    else if (!path.endsWith('/teams')) return answer({ reason: 'NOT_TEAM_MEMBER' }, 403)
    // Built before the wait, so a held answer tells the state at the time of its request, not at
    // its release.
    const list = world.teams.map((team_id) => ({ team: { team_id }, role: world.role }))
    await world.held
    return answer({ teams: list })
  })
  return world
}

/**
 * Holds the answers to requests made from now on. The returned function lets them go and makes
 * later requests answer at once.
 */
function hold(world: { held: Promise<void> }) {
  let release = () => {}
  world.held = new Promise((resolve) => (release = resolve))
  return () => {
    world.held = Promise.resolve()
    release()
  }
}

beforeEach(() => {
  setActivePinia(createPinia())
  // This ref lives outside Pinia, so a new Pinia does not clear it.
  currentTeamId.value = ''
})
afterEach(() => vi.unstubAllGlobals())

it('goes on in the first team that is left when a refusal has told of a removal', async () => {
  const world = createServer('north', 'south')
  await useTeamStore().ensureLoaded()
  world.teams = ['south']
  // The server refuses this path with a 403 for a lost membership, which makes the store read its
  // list again. North is missing there, so the store moves on to south.
  await platformFetch('/ws-tickets', { method: 'POST' })
  await vi.waitFor(() => expect(currentTeamId.value).toBe('south'))
})

it('knows a team that another window has made, though the list was asked for before', async () => {
  const world = createServer('north')
  const store = useTeamStore()
  await store.ensureLoaded()
  const release = hold(world)
  const late = store.ensureLoaded(true)
  world.teams = ['north', 'new']
  // The held answer lists north alone. Because the current team changed while it was under way,
  // the store discards it and asks again.
  currentTeamId.value = 'new'
  release()
  // The unforced call joins the load under way, since the loaded list lacks the current team. Both
  // callers get the list with two teams.
  for (const list of await Promise.all([store.ensureLoaded(), late])) expect(list).toHaveLength(2)
  expect(currentTeamId.value).toBe('new')
})

it('takes no late list for the return of a team that was left', async () => {
  const world = createServer('north')
  const store = useTeamStore()
  await store.ensureLoaded()
  const release = hold(world)
  const late = store.ensureLoaded(true)
  // Lets the removal be answered at once, so that it overtakes the held list, which still contains
  // north.
  world.held = Promise.resolve()
  await store.leaveTeam('north', 'me')
  release()
  await late
  expect([store.teams, currentTeamId.value]).toEqual([[], ''])
})

it('takes no late list for an answer to a change of name', async () => {
  const world = createServer('north')
  const store = useTeamStore()
  await store.ensureLoaded()
  const release = hold(world)
  const late = store.ensureLoaded(true)
  // Replaces the server for the change of name only; the held list comes from the earlier one and
  // carries no name.
  vi.stubGlobal('fetch', async () => answer({ team: { team_id: 'north', name: 'Northern lights' } }))
  await store.updateTeamProfile({ teamId: 'north', name: 'Northern lights' })
  release()
  await late
  expect(store.teams[0]?.name).toBe('Northern lights')
})

it('has left a team at the second try when only the answer to the first was lost', async () => {
  const world = createServer('north', 'south')
  await useTeamStore().ensureLoaded()
  // The server removes north before this rejection is reached, so the work is done although the
  // caller sees a network failure.
  world.held = Promise.reject(new TypeError('Failed to fetch'))
  await expect(useTeamStore().leaveTeam('north', 'me')).rejects.toThrow('Failed to fetch')
  world.held = Promise.resolve()
  // This try is refused with NOT_TEAM_MEMBER, which the store takes as proof that the membership
  // has ended.
  await useTeamStore().leaveTeam('north', 'me')
  expect(currentTeamId.value).toBe('south')
})

it('does not store again what another window has stored and changed since', async () => {
  createServer('north', 'south', 'west')
  await useTeamStore().ensureLoaded()
  // Storage is already one step ahead of the event, which still tells of south. The store has to
  // go by storage, or it would write the older team back.
  localStorage.setItem(key, 'west')
  const news = { key, oldValue: 'north', newValue: 'south', storageArea: localStorage }
  window.dispatchEvent(new StorageEvent('storage', news))
  expect([localStorage.getItem(key), currentTeamId.value]).toEqual(['west', 'west'])
})

it('knows its role in a team to which another window has switched', async () => {
  const world = createServer('north', 'south')
  const store = useTeamStore()
  await store.ensureLoaded()
  // The list loaded above says member, so the owner role can only come from a new reading after
  // the switch.
  world.role = 'TEAM_ROLE_OWNER'
  localStorage.setItem(key, 'south')
  const news = { key, oldValue: 'north', newValue: 'south', storageArea: localStorage }
  window.dispatchEvent(new StorageEvent('storage', news))
  await vi.waitFor(() => expect(store.teams[1]).toMatchObject({ team_id: 'south', role: 'TEAM_ROLE_OWNER' }))
})

it('reads the record in a team to which another window has switched', async () => {
  createServer('north', 'south')
  await useTeamStore().ensureLoaded()
  const read = vi.fn(async (_path: unknown) => answer({}))
  vi.stubGlobal('fetch', read)
  const { fetchMe } = useUserStore()
  await fetchMe()
  // The synchronous flush runs fetchMe inside the assignment below, before the team store has
  // heard of the switch.
  const stop = watch(currentTeamId, () => void fetchMe(), { flush: 'sync' })
  // A browser runs the listener of this value, and what follows it, before the store's own listener.
  currentTeamId.value = 'south'
  stop()
  // One read belongs to north and one to south. Requests for the list of teams are left out of the
  // count.
  expect(read.mock.calls.filter(([path]) => !String(path).endsWith('/teams'))).toHaveLength(2)
})

it('shows nothing kept of a team that the user has lost since the last start', async () => {
  createServer('south')
  // Set before the list is loaded, as a team remembered from the last start would be. The store
  // then replaces it without a full switch, and has to empty the query cache itself.
  currentTeamId.value = 'north'
  const pinia = createPinia()
  createApp({})
    .use(pinia)
    .use(PiniaColada, { plugins: [createQueryCachePersistencePlugin()] })
  const queries = useQueryCache(pinia)
  queries.setQueryData(['providers'], ['of north'])
  await useTeamStore(pinia).ensureLoaded()
  expect([currentTeamId.value, queries.getEntries()]).toEqual(['south', []])
})
