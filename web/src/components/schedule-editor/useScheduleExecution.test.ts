import { PiniaColada } from '@pinia/colada'
import type { AcpRuntimeStatus, ScheduleExecution } from '@tavro/sdk'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { reactive } from 'vue'
import { i18n } from '@/i18n'
import { executionFormOf } from './schedule-draft'
import { useScheduleExecution } from './useScheduleExecution'

const server = vi.hoisted(() => ({
  defaultModel: '',
  areFoldersDown: false,
  offers: new Map<string | undefined, (answer: { data: AcpRuntimeStatus }) => void>(),
}))
vi.mock('@tavro/sdk', async (original) => {
  const answer = (data: unknown) => async () => ({ data })
  const acp = (id: string) => ({ id, name: id, runtime: 'acp', metadata: { provider: 'acp' } })
  const reasoning = { supported: true, efforts: ['low', 'high'], default_effort: 'high' }
  return {
    ...(await original<object>()),
    getModels: answer([
      { id: 'off', type: 'chat', enable: false },
      { id: 'deep', type: 'chat', reasoning },
    ]),
    getProviders: answer([]),
    getAcpProfiles: answer({}),
    getBotsByBotIdAgents: answer({ items: [acp('ann'), acp('ben'), { id: 'cy', runtime: 'codex' }] }),
    getBotsByBotIdWorkdirs: async () => {
      if (server.areFoldersDown) throw new Error('down')
      return { data: { workdirs: [{ id: 'here' }, { id: 'laptop', target_kind: 'remote' }] } }
    },
    getBotsByBotIdSettings: async () => ({ data: { chat_model_id: server.defaultModel } }),
    getBotsByBotIdAcpOptions: ({ query }: { query: { bot_agent_id?: string } }) =>
      new Promise((resolve) => server.offers.set(query.bot_agent_id, resolve)),
  }
})
enableAutoUnmount(afterEach)

async function openFields(stored: ScheduleExecution, defaultModel = 'deep') {
  server.defaultModel = defaultModel
  server.offers.clear()
  const form = reactive(executionFormOf(stored))
  let fields!: ReturnType<typeof useScheduleExecution>
  function setup() {
    fields = useScheduleExecution(
      () => 'atlas',
      () => form,
    )
    return () => null
  }
  mount({ setup }, { global: { plugins: [i18n, createPinia(), PiniaColada] } })
  await flushPromises()
  return { form, fields }
}

it('chooses a model and its effort where the bot has none, and asks for none of an agent', async () => {
  const { form, fields } = await openFields({ workdir_id: 'laptop' }, '')
  expect(form).toMatchObject({ modelId: 'deep', reasoningEffort: 'high', workdirId: 'laptop' })

  fields.chooseRunner('agent:cy')
  await flushPromises()
  expect(form).toEqual(executionFormOf({ runtime_type: 'codex', bot_agent_id: 'cy' }))
  expect(fields.folders.value.map(({ id }) => id)).toEqual(['here'])
  expect(fields.modelSatisfied.value).toBe(true)
})

it('keeps stored settings until the target changes, which empties them all', async () => {
  const stored = { model_id: 'deep', reasoning_effort: 'low', workdir_id: 'here' }
  const { form, fields } = await openFields(stored)
  fields.chooseTarget('new_session')
  expect(form).toEqual(executionFormOf(stored))
  fields.chooseTarget('existing_session')
  expect(form).toEqual(executionFormOf({ run_target: 'existing_session' }))
})

it('keeps the stored folder through a change of model while the folders cannot be read', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  server.areFoldersDown = true
  onTestFinished(() => {
    server.areFoldersDown = false
    warn.mockRestore()
  })
  const { form, fields } = await openFields({ workdir_id: 'here' })
  fields.chooseRunner('deep')
  expect(form.workdirId).toBe('here')
  expect(fields.foldersFailure.value).toEqual(new Error('down'))

  server.areFoldersDown = false
  await fields.loadFolders()
  expect(fields.foldersFailure.value).toBeUndefined()
})

it('never takes the late answer of the agent that was chosen before', async () => {
  const { form, fields } = await openFields({})
  for (const agent of ['ann', 'ben']) {
    fields.chooseRunner(`agent:${agent}`)
    await flushPromises()
  }
  for (const id of ['ben', 'ann']) {
    const reasoning = { available_efforts: [{ id: 'any' }, { id }], current_effort: id }
    server.offers.get(id)!({ data: { models: { available_models: [{ id }] }, reasoning } })
    await flushPromises()
  }
  expect(fields.offer.models.value.map(({ id }) => id)).toEqual(['ben'])
  expect(form).toMatchObject({ runtimeType: 'acp_agent', botAgentId: 'ben', reasoningEffort: 'ben' })
})
