import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import CreateModel from './create-model.vue'

it('tells of a refused save in a toast, not at a field of the model that was opened meanwhile', async () => {
  let answer = (_refusal: Response) => {}
  const saving = new Promise<Response>((resolve) => (answer = resolve))
  const props = { ensureProviderId: () => 'p' }
  const { wrapper } = await mountWithAnswers(CreateModel, props, { 'PUT /models/a': saving })
  const refused = vi.spyOn(toast, 'error')
  const { edit } = wrapper.vm as unknown as { edit: (model: object) => void }
  edit({ id: 'a', model_id: 'a', name: 'Swift' })
  await flushPromises()
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await flushPromises()
  edit({ id: 'b', model_id: 'b', name: 'Heron' })
  answer(Response.json({ code: 'request.field_invalid', args: { field: 'name' } }, { status: 422 }))
  await flushPromises()
  expect(document.querySelector('form')!.textContent).not.toContain('invalid')
  expect(refused.mock.calls[0]?.[0]).toMatch(/^Failed to save: /)
})
