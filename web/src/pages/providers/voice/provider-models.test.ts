import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { i18n } from '@/i18n'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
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
