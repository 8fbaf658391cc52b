import { afterEach, expect, it, vi } from 'vitest'
import { AGENT_SWITCH_TIMEOUT_MS, AgentSwitchTimeout, withAgentSwitchTimeout } from './useAgentChoice'

afterEach(() => vi.useRealTimers())

it('stops waiting for an agent at the limit, and lets its later failure pass', async () => {
  vi.useFakeTimers()
  const work = new Promise((_, reject) =>
    setTimeout(() => reject(new Error('late')), AGENT_SWITCH_TIMEOUT_MS + 1000),
  )
  const outcome = withAgentSwitchTimeout(work).catch((failure: unknown) => failure)
  await vi.runAllTimersAsync()
  expect(await outcome).toBeInstanceOf(AgentSwitchTimeout)
})

it('leaves no timer behind when the agent is ready in time', async () => {
  vi.useFakeTimers()
  expect(await withAgentSwitchTimeout(Promise.resolve('ready'))).toBe('ready')
  await vi.advanceTimersByTimeAsync(0)
  expect(vi.getTimerCount()).toBe(0)
})
