/*
 * Mounts the sign-in form against canned answers in which saving the API key fails with a 500, and
 * checks that the form then goes by the app list it reads.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import AppConnectorAuthForm from './app-connector-auth-form.vue'

it.each([
  ['connected', 'active', true],
  ['not connected', 'pending', false],
])('finds out that it is %s when the answer was lost', async (_, status, isAuthorized) => {
  // The outer `status` is the same in both cases, so the inner one alone decides the outcome.
  const connector = { type: 'mail', status: 'linked', connector: { status } }
  const { wrapper } = await mountWithAnswers(
    AppConnectorAuthForm,
    {
      botId: 'atlas',
      installationId: 'i1',
      connector: { type: 'mail' },
      catalog: { type: 'mail', auth_methods: [{ key: 'key', type: 'api_key' }] },
    },
    {
      'POST /bots/atlas/apps/i1/connectors/mail/api-key': 500,
      'GET /bots/atlas/apps': { items: [{ installation_id: 'i1', connectors: [connector] }] },
    },
  )
  await wrapper.get('form').trigger('submit')
  await flushPromises()
  expect(wrapper.emitted('authorized') !== undefined).toBe(isAuthorized)
})
