import { toast } from '@tavro/ui'
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import { useDeviceSignIn } from './useDeviceSignIn'

const syncProviderModelCatalog = vi.fn(async () => {})
vi.mock('@/composables/api/useProviderModelCatalog', () => ({
  useProviderModelCatalog: () => ({ syncProviderModelCatalog }),
}))
const server = vi.hoisted(() => ({ status: vi.fn(), poll: vi.fn() }))
vi.mock('@tavro/sdk', async (original) => ({
  ...(await original<object>()),
  getProvidersByIdOauthStatus: server.status,
  postProvidersByIdOauthPoll: server.poll,
}))

const waiting = { data: { mode: 'device', device: { pending: true, interval_seconds: 1 } } }
const lost = new TypeError('Failed to fetch')
const signedIn = { data: { mode: 'device', has_token: true } }

beforeEach(async () => {
  await i18nReady
  vi.useFakeTimers()
})
afterEach(() => vi.useRealTimers())

it.each([
  ['goes on after a lost answer', lost, waiting, true],
  ['goes on after a time without a network', lost, undefined, true],
  ['ends with a refusal', { code: 'provider.refused', status: 403 }, waiting, false],
])('%s', async (_case, failure, statusThen, goesOn) => {
  const success = vi.spyOn(toast, 'success')
  const error = vi.spyOn(toast, 'error')
  server.status.mockReset().mockResolvedValueOnce(waiting)
  server.status.mockImplementation(() => (statusThen ? Promise.resolve(statusThen) : Promise.reject(lost)))
  server.poll.mockReset().mockRejectedValueOnce(failure).mockResolvedValue(signedIn)
  const page = mount(
    {
      setup: () =>
        useDeviceSignIn(
          () => 'copilot',
          async () => 'copilot',
        ),
      template: '<p />',
    },
    { global: { plugins: [i18n] } },
  )
  await vi.advanceTimersByTimeAsync(5000)
  expect(server.poll).toHaveBeenCalledTimes(goesOn ? 2 : 1)
  expect([success.mock.calls.length, error.mock.calls.length]).toEqual(goesOn ? [1, 0] : [0, 1])
  page.unmount()
  vi.restoreAllMocks()
})
