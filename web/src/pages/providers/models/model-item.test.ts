import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import ModelItem from './model-item.vue'

it("follows a colleague's switch after one's own", async () => {
  const model = { id: 'm', model_id: 'swift', provider_id: 'p', type: 'chat', enable: true }
  const answers = { 'GET /models/m': model, 'PUT /models/m': {} }
  const { wrapper } = await mountWithAnswers(ModelItem, { model }, answers)
  const isOn = () => wrapper.get('[role=switch]').attributes('aria-checked')
  await wrapper.get('[role=switch]').trigger('click')
  await flushPromises()
  await wrapper.setProps({ model: { ...model, enable: false } })
  expect(isOn()).toBe('false')
  await wrapper.setProps({ model: { ...model, enable: true } })
  expect(isOn()).toBe('true')
})

it('keeps an edit that is not in the list yet when the model is switched', async () => {
  const model = { id: 'm', model_id: 'swift', provider_id: 'p', type: 'chat', config: { context_window: 8 } }
  const edited = { ...model, config: { context_window: 200 } }
  const { wrapper, puts } = await mountWithAnswers(ModelItem, { model }, { 'GET /models/m': edited })
  await wrapper.get('[role=switch]').trigger('click')
  await flushPromises()
  expect(puts).toMatchObject([{ enable: false, config: edited.config }])
})
