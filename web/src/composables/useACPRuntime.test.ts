/*
 * Runs the composable against a real runtime registry whose transport is mocked, so that the tests
 * cover the way from a request through the store to the shown values. `view` wires both to a
 * session id that a test can change while a request is under way.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope, proxyRefs, ref } from 'vue'
import { createACPRuntimeRegistry } from '@/store/chat/acp-runtime-registry'
import type { ACPRuntimeStatus } from '@/store/chat/types'
import { useACPRuntime } from './useACPRuntime'

/**
 * `vi.mock` is lifted above the imports, so the object that its factory reads has to be lifted as
 * well.
 */
const store = vi.hoisted(() => ({ chat: {} }))
vi.mock('@/store/chat-list', () => ({ useChatStore: () => store.chat }))

const status = (model: string, more: ACPRuntimeStatus = {}): ACPRuntimeStatus => ({
  agent_id: 'pilot',
  project_path: '/data',
  models: { available_models: [{ id: 'small' }, { id: 'large' }], current_model_id: model },
  modes: { available_modes: [{ id: 'fix' }, { id: ' ' }] },
  ...more,
})

const start = vi.fn<() => Promise<ACPRuntimeStatus>>()
/**
 * Serves as all three setters and answers with the value it was given as the current model.
 */
const change = vi.fn(async (_bot: string, _session: string, model: string) => status(model))
beforeEach(() => {
  start.mockReset()
  change.mockClear()
})

function view() {
  const sessionId = ref('a')
  const registry = createACPRuntimeRegistry({
    selection: { currentBotId: ref('atlas'), sessionId },
    transport: {
      ensureACPRuntime: start,
      setACPRuntimeModel: change,
      setACPRuntimeMode: change,
      setACPRuntimeReasoning: change,
    },
  })
  // Unwraps the registry's refs, as a store does. It has to be in place before `useACPRuntime`
  // asks for the store.
  store.chat = proxyRefs(registry)
  const target = () => ({ botId: 'atlas', sessionId: sessionId.value, viewId: 'left' })
  const acp = effectScope().run(() =>
    useACPRuntime({ target, pending: false, enabled: true, agentId: 'pilot', projectPath: '/data' }),
  )!
  return { acp, sessionId }
}

// The runtime starts on `small`. Only `large` is both offered and different, so only that case
// sends a change.
it.each([
  ['large', 'large', 1],
  ['small', 'small', 0],
  ['unknown', 'small', 0],
])('asked for the model "%s", ends on "%s"', async (desired, model, changes) => {
  start.mockResolvedValue(status('small'))
  const { acp } = view()
  const preparing = acp.ensure(true, desired)
  expect(acp.isPreparing.value).toBe(true)
  await preparing
  expect([acp.currentModelId.value, acp.isPreparing.value, change.mock.calls.length]).toEqual([
    model,
    false,
    changes,
  ])
  expect(acp.modes.value).toEqual([{ id: 'fix' }])
})

// One status differs in the agent, the other in the path; either is enough to reject it.
it.each([{ agent_id: 'other' }, { project_path: '/data/other' }])(
  'does not show the status of %j',
  async (other) => {
    start.mockResolvedValue(status('small', other))
    const { acp } = view()
    expect([await acp.ensure(), acp.runtime.value]).toEqual([undefined, undefined])
  },
)

it('neither shows nor reports what was asked for the session before', async () => {
  start.mockResolvedValueOnce(status('small')).mockRejectedValue(new Error('no such command'))
  const { acp, sessionId } = view()
  for (const next of ['b', 'c']) {
    const asked = acp.ensure(true)
    // Makes the running request stale at once. The first one succeeds and the second fails, and
    // both end as `undefined`; only the last call, whose session stays, rejects.
    sessionId.value = next
    expect(acp.isPreparing.value).toBe(false)
    expect([await asked, acp.runtime.value]).toEqual([undefined, undefined])
  }
  await expect(acp.ensure()).rejects.toThrow('no such command')
})
