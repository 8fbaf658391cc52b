import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { bindBotIdInitializeWatch, createInitializeRecovery } from './initialize-recovery'

const currentBotId = ref<string | null>('a')
let failures: number
let attempts: string[]
let toasts: unknown[]

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  currentBotId.value = 'a'
  attempts = []
  toasts = []
})
afterEach(() => vi.useRealTimers())

const openRecovery = () =>
  createInitializeRecovery({
    selection: { currentBotId },
    bootstrap: {
      async initialize() {
        attempts.push(`${currentBotId.value} ${Date.now() / 1000}`)
        if (failures-- > 0) throw new Error('down')
      },
    },
    reportApiError: (failure) => toasts.push(failure),
  })

it('tries again, ever more rarely, and says so once', async () => {
  failures = 7
  const done = openRecovery().initializeWithRecovery()
  await vi.runAllTimersAsync()
  await done
  expect(attempts).toEqual(['a 0', 'a 1', 'a 3', 'a 7', 'a 15', 'a 31', 'a 61', 'a 91'])
  expect([toasts.length, vi.mocked(console.error).mock.calls.length]).toEqual([1, 1])
})

it('gives up a bot that is no longer selected', async () => {
  failures = 1
  const done = openRecovery().initializeWithRetry('a')
  await vi.advanceTimersByTimeAsync(500)
  currentBotId.value = 'b'
  await vi.runAllTimersAsync()
  await done
  expect([attempts, toasts]).toEqual([['a 0'], []])
})

it('tries and reports for two callers as for one', async () => {
  failures = 3
  const recovery = openRecovery()
  const done = Promise.all([recovery.initializeWithRetry('a'), recovery.initializeWithRecovery()])
  await vi.runAllTimersAsync()
  await done
  expect([toasts.length, vi.mocked(console.error).mock.calls.length, attempts.at(-1)]).toEqual([1, 1, 'a 3'])
})

it('brings up every bot that is selected, and starts over without one', async () => {
  const seen: string[] = []
  bindBotIdInitializeWatch({
    selection: { currentBotId },
    recovery: { initializeWithRetry: async (botId) => void seen.push(botId) },
    resetUserScopedState: () => seen.push('reset'),
  })
  for (const botId of ['b', null]) {
    currentBotId.value = botId
    await nextTick()
  }
  expect(seen).toEqual(['a', 'b', 'reset'])
})
