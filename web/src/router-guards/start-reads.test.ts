/*
 * Checks that a read which ran into its time limit doesn't block the next one, for three reads
 * that start the application.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fetchPlatformUser } from '@/lib/platform-user'
import { fetchTeamRuntime } from '@/lib/team-api'
import { useTeamStore } from '@/store/team'

beforeEach(() => setActivePinia(createPinia()))
afterEach(() => void vi.restoreAllMocks())

it.each([
  ['the person', fetchPlatformUser],
  ['the teams', () => useTeamStore().ensureLoaded()],
  ["the team's state", () => fetchTeamRuntime('northwind')],
])('asks for %s anew when the first call is never answered', async (_what, read) => {
  const limit = new AbortController()
  // Puts the time limit into the test's hands: aborting `limit` plays its expiry without any
  // waiting.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(limit.signal)
  const call = vi.spyOn(globalThis, 'fetch').mockImplementation(
    (_address, init) =>
      new Promise((_resolve, reject) => {
        init?.signal?.addEventListener('abort', () => reject(limit.signal.reason))
      }),
  )
  const reading = read()
  limit.abort(new DOMException('late', 'TimeoutError'))
  await expect(reading).rejects.toMatchObject({ name: 'TimeoutError' })

  // The signal stays aborted, but this stub ignores it. A read that kept its first, rejected
  // promise would fail here and leave the count at 1.
  call.mockResolvedValue(Response.json({}))
  await read()
  expect(call).toHaveBeenCalledTimes(2)
})
