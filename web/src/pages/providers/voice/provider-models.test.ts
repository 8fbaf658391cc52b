import { flushPromises, mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { i18n } from '@/i18n'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import { normalizeProviderConfigFields } from '@/utils/provider-template'
import ModelConfigFields from './model-config-fields.vue'
import ProviderModels from './provider-models.vue'

it("doesn't call a draft's template empty when its models could not be read, and reads them again", async () => {
  const answers: Answers = { 'GET /provider-templates/edge': 403 }
  const provider = { name: 'Edge', provider_template_id: 'edge' }
  const { wrapper } = await mountWithAnswers(ProviderModels, { domain: 'speech', provider }, answers)
  expect(wrapper.text()).not.toContain(i18n.global.t('speech.noModels'))

  answers['GET /provider-templates/edge'] = { models: [{ model_id: 'read-aloud' }] }
  await wrapper.get('button').trigger('click')
  await flushPromises()
  expect(wrapper.text()).toContain('read-aloud')
})

it("doesn't round a number of a model's settings", async () => {
  const fields = normalizeProviderConfigFields({ fields: [{ key: 'threshold', type: 'number' }] }, 0)
  const props = { fields, values: { threshold: 0.00025 }, idPrefix: 'model' }
  const settings = mount(ModelConfigFields, { props, global: { plugins: [i18n] } })
  const input = settings.get('input')
  expect(input.element.value).toBe('0.00025')
  await input.setValue('0.0005')
  await input.trigger('blur')
  expect(settings.emitted('update:field')?.at(-1)).toEqual(['threshold', 0.0005])
})
