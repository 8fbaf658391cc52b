/*
 * Plays page starts against a map that stands in for the device's storage, with fake timers to
 * trigger the delayed saves. `startPage` reads the saved copy, then installs the plugin on a new
 * Pinia, so a second call in one test acts as a reload. The persistence module itself is loaded
 * once, and its timer and flags carry over from start to start and from test to test.
 */
import { PiniaColada, useQueryCache } from '@pinia/colada'
import { createPinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import {
  cancelPendingQueryCacheSave,
  clearQueryCache,
  createQueryCachePersistencePlugin,
  deepStripSecrets,
  isSecretField,
  QUERY_CACHE_STORAGE_KEY,
  readSavedQueryCache,
} from './query-cache-persistence'

/**
 * Hoisted, because `vi.mock` runs before the imports and its factory needs the map.
 */
const device = vi.hoisted(() => new Map<string, unknown>())
vi.mock('@/utils/large-values', () => ({
  readLargeValue: async (key: string) => device.get(key),
  // The map changes during the call itself, so advancing the timers is enough to see a save.
  // `Map.set` returns the map, which makes the result true; false would pause persistence.
  writeLargeValue: async (key: string, value: unknown) => Boolean(device.set(key, value)),
}))

async function startPage() {
  await readSavedQueryCache()
  const app = createApp({})
  const pinia = createPinia()
  app.use(pinia).use(PiniaColada, { plugins: [createQueryCachePersistencePlugin()] })
  return app.runWithContext(() => useQueryCache(pinia))
}
const saved = () => device.get(QUERY_CACHE_STORAGE_KEY) as string | undefined

beforeEach(() => {
  // A timer left over from the previous test would make `scheduleSave` only note another save
  // instead of starting its own timer.
  cancelPendingQueryCacheSave()
  vi.useFakeTimers()
  device.clear()
})

it('shows the last known data at the next start, and nothing of what must not be saved', async () => {
  const cache = await startPage()
  cache.setQueryData(['bot', 'b1'], { name: 'Mira', config: { apiKey: 'sk-1', base_url: 'x' } })
  cache.setQueryData(['bot-settings', 'b1'], { secretly: 'large' })
  vi.advanceTimersByTime(1000)
  expect(saved()).not.toMatch(/sk-1|secretly/)

  const next = await startPage()
  expect(next.getQueryData(['bot', 'b1'])).toEqual({ name: 'Mira', config: { base_url: 'x' } })
  expect(next.getEntries({ key: ['bot', 'b1'] })[0]?.stale).toBe(true)
})

it('writes nothing while only what is never saved changes', async () => {
  const cache = await startPage()
  // The two calls reach the plugin as different actions, one carrying the key and the other an
  // entry; both have to be filtered.
  cache.setQueryData(['runtime-goal', 'b1'], {})
  cache.setEntryState(cache.getEntries()[0]!, { status: 'success', data: { goal: 1 }, error: null })
  vi.advanceTimersByTime(5000)
  // Even a save of an empty cache would set the key, to undefined, so size 0 proves that no save
  // ran.
  expect(device.size).toBe(0)
})

it('saves once a second while changes go on', async () => {
  const cache = await startPage()
  const savedCount = () => Object.keys(JSON.parse(saved() ?? '{}')).length
  const counts = Array.from({ length: 6 }, (_, i) => {
    cache.setQueryData(['bot', i], { i })
    vi.advanceTimersByTime(400)
    return savedCount()
  })
  // Changes come at 0, 400, 800, 1200, 1600 and 2000 ms, and each count is taken 400 ms later. The
  // save at 1000 finds three entries, and the one at 2000 finds five. A delay that restarted with
  // each change would never have fired here.
  expect(counts).toEqual([0, 0, 3, 3, 5, 5])
})

it('starts with a copy that can not be read', async () => {
  const cache = await startPage()
  cache.setQueryData(['bot', 'b1'], { name: 'Mira' })
  vi.advanceTimersByTime(1000)
  device.set(QUERY_CACHE_STORAGE_KEY, '{broken')
  expect((await startPage()).getEntries()).toEqual([])
})

it('leaves nothing for the next person', async () => {
  const cache = await startPage()
  cache.setQueryData(['bot', 'b1'], { name: 'Mira' })
  clearQueryCache()
  // Time for the save that `setQueryData` scheduled, and for one that the removals could schedule:
  // neither may write the entry back.
  vi.advanceTimersByTime(5000)
  expect(cache.getQueryData(['bot', 'b1'])).toBeUndefined()
  expect(saved()).toBeUndefined()
})

it('knows secrets by their name', () => {
  // Camel case is split before matching, so `apiKey` is tested as `api_key`. Most words must end
  // the name, hence `bot_token` matches but `token_count` doesn't; `secret` counts anywhere as a
  // whole word.
  const secret = 'api_key apiKey OPENAI_API_KEY accessToken bot_token app_secret x_secret_y password'
  const harmless = 'author oauth_provider token_count total_tokens public_key secretary tokens'
  expect(secret.split(' ').filter((name) => !isSecretField(name))).toEqual([])
  expect(harmless.split(' ').filter(isSecretField)).toEqual([])
})

it('keeps the descriptions of forms whole, and no values of free-form maps', () => {
  const record = { config_schema: { api_key: 'string' }, headers: { 'X-Auth': 'abc' }, env: ['A=1'] }
  expect(deepStripSecrets(record)).toEqual({ config_schema: { api_key: 'string' }, headers: {}, env: [] })
})
