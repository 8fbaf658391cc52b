import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { lostOnce, mountWithAnswers } from '@/lib/answering-server.fixtures'
import ProviderAccount from './provider-account.vue'

it.each([
  ['on the button that connects it again', false],
  ['in the field where one has gone on', true],
])('after a sign-out of an account, the focus is %s', async (_case, hasLeft) => {
  HTMLElement.prototype.checkVisibility ??= () => true
  let signOut = (_answer: object) => {}
  const answers: Record<string, object> = {
    'GET /providers/p/oauth/status': { configured: true, has_token: true },
    'DELETE /providers/p/oauth/token': new Promise((resolve) => (signOut = resolve)),
  }
  const props = { provider: { id: 'p', client_type: 'github-copilot' }, ensureProviderId: async () => 'p' }
  const { wrapper } = await mountWithAnswers(ProviderAccount, props, answers)
  const other = document.body.appendChild(document.createElement('input'))
  await wrapper.get('button').trigger('click')
  await vi.waitFor(() => document.querySelector<HTMLElement>('[role=dialog] button:last-child')!.click())
  if (hasLeft) {
    other.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    other.focus()
  }
  answers['GET /providers/p/oauth/status'] = { configured: true }
  signOut({})
  await vi.waitFor(() => expect(wrapper.get('button').text()).toBe('Connect'))
  await flushPromises()
  if (hasLeft) expect(document.activeElement).toBe(other)
  else await vi.waitFor(() => expect(document.activeElement).toBe(wrapper.get('button').element))
  other.remove()
})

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
