import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { effectScope, reactive } from 'vue'
import {
  AGENT_SWITCH_TIMEOUT_MS,
  type AgentChoiceDeps,
  AgentSwitchTimeout,
  useAgentChoice,
  withAgentSwitchTimeout,
} from './useAgentChoice'
import { usePaneAgent } from './usePaneAgent'

const store = vi.hoisted(() => ({ chat: {} }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => store.chat }))
vi.mock('@/composables/api/useBots', () => ({ useBotAgentsQuery: () => ({ data: {} }) }))
vi.mock('@/composables/useACPRuntime', () => ({ useACPRuntime: () => ({}) }))
vi.mock('vue-router', () => ({ useRouter() {} }))
vi.mock('vue-i18n', async (original) => ({
  ...(await original<object>()),
  useI18n: () => ({ t: (key: string) => key }),
}))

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

it('keeps no other chat of the tab waiting for an agent that is slow to start, and tells none of its failure', async () => {
  let fail = (_reason: Error) => {}
  store.chat = {
    chatTargetFor: () => ({ metadata: {} }),
    pendingExternalAgentStateFor() {},
    chooseAgent() {},
    ensurePendingACPRuntime: () => new Promise((_, reject) => (fail = reject)),
  }
  const draft = { botId: 'mira', sessionId: null as string | null, viewId: 'tab' }
  const pane = reactive({ botId: 'mira', target: draft, messages: [] }) as unknown as AgentChoiceDeps['pane']
  const composer = { clearError() {}, setError: vi.fn() } as unknown as AgentChoiceDeps['composer']
  const { agent, choice } = effectScope().run(() => {
    const agent = usePaneAgent(pane)
    const deps = { pane, composer, agent, isConfigPending: () => false } as unknown as AgentChoiceDeps
    return { agent, choice: useAgentChoice(deps) }
  })!

  void choice.selectBotAgent({ id: 'agent', runtime: 'acp', metadata: { provider: 'kimi' } })
  expect(agent.agentChanging).toBe(true)
  Object.assign(pane, { target: { ...draft, sessionId: 'tides' } })
  expect(agent.agentChanging).toBe(false)
  fail(new Error('No such program'))
  await flushPromises()
  expect(composer.setError).not.toHaveBeenCalled()
})
