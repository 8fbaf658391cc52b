// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { configureRuntime } from '@/lib/api-client'
import { Chance } from './chance'
import { VirtualClock } from './clock'
import { Network } from './network'
import { Story } from './story'

/**
 * Hoisted because the mock factories run ahead of ordinary declarations. The mocks look up
 * `nextId` at each call, so `play` can replace it for every seed.
 */
const world = vi.hoisted(() => ({ nextId: (): string => '' }))
vi.mock('node:crypto', async (original) => ({
  ...(await original<object>()),
  randomUUID: () => world.nextId(),
}))
vi.mock('@/utils/random-uuid', () => ({ randomUUID: () => world.nextId() }))
// Waits go through whatever `setTimeout` is global at that moment, so a faked clock governs them
// too.
vi.mock('node:timers/promises', () => {
  const wait = (ms: number, value: unknown, { signal }: { signal?: AbortSignal } = {}) =>
    new Promise((resolve, reject) => {
      const fail = () => reject(new Error('aborted'))
      // A signal that has already aborted won't fire the event again, so it has to be checked
      // first.
      if (signal?.aborted) return fail()
      signal?.addEventListener('abort', fail)
      setTimeout(() => {
        // Keeps a long-lived signal from gathering a listener for every finished wait.
        signal?.removeEventListener('abort', fail)
        resolve(value)
      }, ms)
    })
  return { setTimeout: wait, setImmediate: (value: unknown, options?: object) => wait(0, value, options) }
})
vi.mock('../../../../../dev/server/seed/read', () => import('./seed'))
vi.mock('@/i18n/catalogs', () => ({ renderI18nMessage: (key: string) => key }))
vi.mock('@/store/user', () => ({ useUserStore: () => ({ userInfo: { id: '' } }) }))

const SECONDS = Number(process.env.CHAT_ORDERS_SECONDS ?? 4)
const SEED = process.env.CHAT_ORDERS_SEED

beforeEach(() => {
  configureRuntime({ publicOrigin: 'http://localhost' })
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * Plays one order and returns an empty string if it finds no faults. Otherwise the report begins
 * with the setting that replays this seed. Ids are drawn from the same `Chance` as the story, so
 * they follow the seed as well.
 */
async function play(seed: number) {
  const chance = new Chance(seed)
  world.nextId = () => chance.uuid()
  const clock = new VirtualClock()
  clock.install()
  const network = await Network.open(chance)
  const story = new Story(network, clock, chance)
  // Keeps minutes to milliseconds: 2025-01-01T00:01:02.345Z becomes 01:02.345.
  if (SEED) network.trace = (line) => story.events.push(`${new Date().toISOString().slice(14, 23)} ${line}`)
  await story.play()
  const faults = await story.faults()
  story.close()
  await clock.advance(0)
  return faults.length > 0 ? `CHAT_ORDERS_SEED=${seed}\n${story.toString()}\n\n${faults.join('\n')}` : ''
}

const hrtime = () => Number(process.hrtime.bigint()) / 1e9

it(
  'keeps every message, once, whatever people, the network and the server do',
  async () => {
    // A given seed plays that single order, with tracing, and skips the timed loop.
    if (SEED) return expect(await play(Number(SEED))).toBe('')
    // Starts from the clock in microseconds, so runs try different seeds. The line printed at the
    // end tells which ones.
    const first = Math.floor(hrtime() * 1e6) % 1e9
    const started = hrtime()
    let seed = first
    const failures: string[] = []
    // Plays at least one order. The time is checked only between orders, so the last may overrun,
    // for which the test's limit leaves 60 seconds more.
    do {
      const failure = await play(seed++)
      if (failure) failures.push(failure)
    } while (hrtime() - started < SECONDS && failures.length < 200)
    process.stdout.write(`${seed - first} orders from seed ${first}, failures ${failures.length}\n`)
    if (process.env.ALL)
      for (const f of failures)
        process.stdout.write(
          f.split('\n')[0] + ' | ' + f.split('\n\n')[1]?.split('\n')[0]?.slice(0, 120) + '\n',
        )
    expect(failures[0] ?? '').toBe('')
  },
  (SECONDS + 60) * 1000,
)
