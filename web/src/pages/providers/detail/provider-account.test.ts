import { toast } from '@tavro/ui'
import { expect, it, vi } from 'vitest'
import { lostOnce, mountWithAnswers } from '@/lib/answering-server.fixtures'
import ProviderAccount from './provider-account.vue'

it('calls the sign-out of an account no failure when only the answer was lost', async () => {
  const answers = {
    'GET /providers/p/oauth/status': { configured: true, has_token: true },
    'DELETE /providers/p/oauth/token': lostOnce(),
  }
  const told = [vi.spyOn(toast, 'success'), vi.spyOn(toast, 'error')]
  const props = { provider: { id: 'p', client_type: 'github-copilot' }, ensureProviderId: async () => 'p' }
  const { wrapper } = await mountWithAnswers(ProviderAccount, props, answers)
  await wrapper.get('button').trigger('click')
  await vi.waitFor(() => document.querySelector<HTMLElement>('[role=dialog] button:last-child')!.click())
  await vi.waitFor(() => expect(told.map(({ mock }) => mock.calls.length)).toEqual([1, 0]))
})
