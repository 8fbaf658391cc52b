/**
 * A window of the chat store and the stand-in server in one process, without sockets and with a clock of their own.
 * Import it before everything else, so that no module keeps a reference to the real clock.
 */
import { afterEach, beforeEach, vi } from 'vitest'
import { configureRuntime } from '@/lib/api-client'
import { Chance } from './chance'
import { VirtualClock } from './clock'
import { Network } from './network'

const world = vi.hoisted(() => ({ nextId: (): string => '' }))
vi.mock('node:crypto', async (original) => ({
  ...(await original<object>()),
  randomUUID: () => world.nextId(),
}))
vi.mock('@/utils/random-uuid', () => ({ randomUUID: () => world.nextId() }))
vi.mock('node:timers/promises', () => {
  const wait = (ms: number, value: unknown, { signal }: { signal?: AbortSignal } = {}) =>
    new Promise((resolve, reject) => {
      const fail = () => reject(new Error('aborted'))
      if (signal?.aborted) return fail()
      signal?.addEventListener('abort', fail)
      setTimeout(() => {
        signal?.removeEventListener('abort', fail)
        resolve(value)
      }, ms)
    })
  return { setTimeout: wait, setImmediate: (value: unknown, options?: object) => wait(0, value, options) }
})
vi.mock('../server/seed/read', () => import('./seed'))
vi.mock('@/i18n/catalogs', () => ({ renderI18nMessage: (key: string) => key }))
vi.mock('@/store/user', () => ({ useUserStore: () => ({ userInfo: { id: '' } }) }))

beforeEach(() => {
  configureRuntime({ publicOrigin: 'http://localhost' })
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  // These tests make the network fail all the time, and the log would fill with it.
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

export type World = Awaited<ReturnType<typeof createWorld>>

export async function createWorld(seed = 1) {
  // The spies remember every call: gigabytes after some thousand worlds.
  vi.clearAllMocks()
  const chance = new Chance(seed)
  world.nextId = () => chance.uuid()
  const clock = new VirtualClock()
  clock.install()
  return { chance, clock, network: await Network.open(chance) }
}
