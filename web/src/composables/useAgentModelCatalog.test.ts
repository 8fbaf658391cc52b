/*
 * Runs the composable in a mounted component, with a fetch that records each request and leaves it
 * open until the test answers it. A test can therefore change the reactive inputs while a request
 * is pending, and then check which addresses were asked and which list is shown. The last test
 * needs no server, as it calls the conversion of an answer directly.
 */
import { PiniaColada } from '@pinia/colada'
import { client } from '@tavro/sdk'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it } from 'vitest'
import { reactive, toRefs } from 'vue'
import { externalCatalog, useAgentModelCatalog } from './useAgentModelCatalog'

function start(runtime: string, botAgentId = 'a1') {
  const requests: { address: string; answer: (id: string) => void }[] = []
  client.setConfig({
    baseUrl: 'http://server.test',
    fetch: (request) =>
      new Promise((resolve) => {
        const address = (request as Request).url.replace('http://server.test', '')
        requests.push({ address, answer: (id) => resolve(Response.json({ models: [{ id }] })) })
      }),
  })
  const given = reactive({ runtime, botId: 'b', botAgentId, selectedModelId: 'm', projectPath: 'work' })
  let result!: ReturnType<typeof useAgentModelCatalog>
  const setup = () => {
    result = useAgentModelCatalog(toRefs(given))
    return () => null
  }
  mount({ setup }, { global: { plugins: [createPinia(), PiniaColada] } })
  return { given, requests, listed: () => result.catalog.value.models.map(({ id }) => id) }
}

// An empty runtime counts as the platform's own. A direct agent without an id sends nothing, and
// only claude-code adds the folder and the model to its address.
it.each([
  ['', 'a1', ['/models', '/providers']],
  ['acp_agent', 'a1', []],
  ['codex', '', []],
  ['codex', 'a1', ['/bots/b/agents/a1/models']],
  ['claude-code', 'a1', ['/bots/b/agents/a1/models?project_path=work&model_id=m']],
])('asks what runtime "%s" with agent "%s" needs', async (runtime, agentId, addresses) => {
  const { requests } = start(runtime, agentId)
  await flushPromises()
  expect(requests.map(({ address }) => address)).toEqual(addresses)
})

it("keeps the list over a change of model, but never shows another agent's", async () => {
  const { given, requests, listed } = start('claude-code')
  await flushPromises()
  requests[0]?.answer('first')
  await expect.poll(listed).toEqual(['first'])

  given.selectedModelId = 'other'
  await flushPromises()
  expect(listed()).toEqual(['first'])

  given.botAgentId = 'a2'
  await flushPromises()
  // This request was sent for a1 with the model "other". Its answer comes after the switch to a2,
  // so the list must stay empty.
  requests[1]?.answer('late')
  await flushPromises()
  expect(listed()).toEqual([])
  requests[2]?.answer('second')
  await expect.poll(listed).toEqual(['second'])
})

it('finds the efforts of a model by either of its ids', () => {
  const models = [{ id: ' best ', resolved_model_id: 'v9', reasoning_efforts: [{ id: 'max' }] }, { id: ' ' }]
  expect(externalCatalog({ models }, 'v9')).toMatchObject({
    models: [{ id: 'best', model_id: 'v9', name: 'best', type: 'chat' }],
    reasoningEfforts: [{ id: 'max' }],
  })
  // With no selection, configured model or default there is nothing to look for, and the blank id
  // in the list must not count as a match.
  expect(externalCatalog({ models }, '').reasoningEfforts).toEqual([])
})
