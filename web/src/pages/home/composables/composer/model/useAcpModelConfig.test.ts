/*
 * Checks how the pane's model and effort follow an agent's runtime, and what happens when the
 * runtime refuses or fails. The composable runs in a mounted component with a mocked runtime, a
 * reactive agent and a plain object in place of the chat view's pair. Tests change the agent's
 * scope or offer, let the watchers settle, and then look at the pair and the reported errors.
 */
import type { AcpRuntimeStatus } from '@tavro/sdk'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { reactive } from 'vue'
import { createI18n } from 'vue-i18n'
import type { ChoiceSource } from '@/store/chat/types'
import { useAcpModelConfig } from './useAcpModelConfig'

const offer: AcpRuntimeStatus = {
  models: { available_models: [{ id: 'a' }, { id: 'b' }], current_model_id: 'a' },
  reasoning: { available_efforts: [{ id: 'low' }], current_effort: 'low' },
}

async function start() {
  const acp = {
    runtime: offer,
    isPreparing: false,
    ensure: vi.fn(),
    setModel: vi.fn(),
    setReasoning: vi.fn(),
  }
  const agent = reactive({
    activeUsesACPRuntime: true,
    activeACPAgentId: 'pilot',
    acpOperationScope: 'one',
    acp,
  })
  // Starts with a model that is not on offer, so that the first test can see it replaced.
  const shown = { modelId: 'gone', effort: '', source: 'user' as ChoiceSource }
  // The snapshot is a copy, so later changes to the pair do not alter what would be restored.
  const pair = { snapshot: () => ({ ...shown }), restore: (next: typeof shown) => Object.assign(shown, next) }
  const takeBackError = vi.fn()
  // Showing an error returns the function that takes it back, which lets a test tell the two steps
  // apart.
  const showError = vi.fn(() => takeBackError)
  let config!: ReturnType<typeof useAcpModelConfig>
  const setup = () => {
    config = useAcpModelConfig({ agent, pair, isVisible: () => true, isMenuOpen: () => false, showError })
    return () => null
  }
  mount(
    { setup },
    { global: { plugins: [createI18n({ legacy: false, missingWarn: false, fallbackWarn: false })] } },
  )
  await flushPromises()
  // The new model is shown before the runtime is asked, so the earlier pair has to be saved first
  // for a refusal.
  function choose(modelId: string) {
    const before = pair.snapshot()
    shown.modelId = modelId
    return config.apply('modelId', before)
  }
  return { agent, acp, shown, showError, takeBackError, config, choose }
}

it('follows what the runtime offers', async () => {
  const { agent, shown } = await start()
  expect(shown).toEqual({ modelId: 'a', effort: 'low', source: 'session' })
  // The current model "d" is not in the list and there are no efforts, so both values become
  // empty.
  agent.acp.runtime = { models: { available_models: [{ id: 'c' }], current_model_id: 'd' } }
  await flushPromises()
  expect(shown).toMatchObject({ modelId: '', effort: '' })
})

it('takes a refused model back, unless the pane has moved on', async () => {
  const { agent, acp, shown, showError, config, choose } = await start()
  acp.setModel.mockRejectedValue(new Error('refused'))
  const refused = choose('b')
  // Read before the wait, as the change must count as running from the moment of the call.
  expect(config.isChanging.value).toBe(true)
  await refused
  expect([shown.modelId, config.isChanging.value]).toEqual(['a', false])

  const late = choose('b')
  // The scope changes while the request is pending. Its refusal then belongs to a pane that is
  // gone, so "b" stays and no second error is shown.
  agent.acpOperationScope = 'two'
  expect(config.isChanging.value).toBe(false)
  await late
  expect(shown.modelId).toBe('b')
  expect(showError).toHaveBeenCalledExactlyOnceWith(expect.any(Error), 'chat.modelSwitchFailed')
})

it('asks the runtime again only after a send that named something stale', async () => {
  const { acp, config } = await start()
  // Calls made while mounting must not count below.
  acp.ensure.mockClear()
  await config.refreshAfterSend({ ok: false, errorCode: 'http.internal' })
  expect(acp.ensure).not.toHaveBeenCalled()
  await config.refreshAfterSend({ ok: false, errorCode: 'acp.model_unavailable' })
  // Here "a" is the model that the pane shows after following the runtime.
  expect(acp.ensure).toHaveBeenCalledExactlyOnceWith(true, 'a')
})

it("takes a failed read's error back when the next one succeeds", async () => {
  const { agent, acp, showError, takeBackError } = await start()
  // Only the next read fails. The change to scope two triggers it, and the one to scope three
  // succeeds and takes the error back.
  acp.ensure.mockRejectedValueOnce(new Error('down'))
  agent.acpOperationScope = 'two'
  await flushPromises()
  expect(showError).toHaveBeenCalledOnce()
  expect(takeBackError).not.toHaveBeenCalled()
  agent.acpOperationScope = 'three'
  await flushPromises()
  expect(takeBackError).toHaveBeenCalledOnce()
})
