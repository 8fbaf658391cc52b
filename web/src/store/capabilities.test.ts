/*
 * Tests the capabilities store against a mocked fetch, which the SDK client uses for its ping.
 * Each test starts with a new Pinia and an empty mock, then queues the answers that its loads will
 * receive. The tests cover strict reading, shared and repeated loads, and a sign-out during a
 * request.
 */
import { client } from '@tavro/sdk'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { notifyAuthSessionCleared } from '@/lib/auth-session'
import { useCapabilitiesStore } from './capabilities'

const answer = (body: unknown) =>
  new Response(JSON.stringify(body), { headers: { 'content-type': 'application/json' } })
const fetchPing = vi.fn<() => Promise<Response>>()

beforeEach(() => {
  setActivePinia(createPinia())
  fetchPing.mockReset()
  client.setConfig({ baseUrl: 'http://localhost', fetch: fetchPing })
})

it('believes only plain answers, and asks again after a failure', async () => {
  const store = useCapabilitiesStore()
  fetchPing.mockRejectedValueOnce(new TypeError('offline'))
  await store.load()
  expect(store.loaded).toBe(false)
  fetchPing.mockResolvedValueOnce(answer({ connectors: 'true', cloud_runtime: true, version: '2.1' }))
  // Two loads at once share one request, and the third finds the store loaded. With the failed
  // attempt that makes two fetches.
  await Promise.all([store.load(), store.load()])
  await store.load()
  expect(fetchPing).toHaveBeenCalledTimes(2)
  expect(store).toMatchObject({
    loaded: true,
    snapshotSupported: true,
    connectors: false,
    cloudRuntime: true,
    serverVersion: '2.1',
  })
})

it('drops the answer that comes after the sign-out', async () => {
  const store = useCapabilitiesStore()
  let reply = (_response: Response) => {}
  fetchPing.mockReturnValueOnce(new Promise((resolve) => (reply = resolve)))
  const load = store.load()
  // The sign-out comes while the request is open, so its late answer belongs to an outdated
  // generation.
  notifyAuthSessionCleared('logout')
  reply(answer({ connectors: true }))
  await load
  expect(store).toMatchObject({ loaded: false, connectors: false })
  fetchPing.mockResolvedValueOnce(answer({ connectors: true }))
  await store.load()
  expect(store.connectors).toBe(true)
})
