import { toast } from '@tavro/ui'
import { expect, it, vi } from 'vitest'
import { defineComponent, h, provide } from 'vue'
import { routerKey } from 'vue-router'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import ConnectProvider from './index.vue'

it("leaves the provider alone that has an import link's name, and tells of it", async () => {
  const link = {
    kind: 'tavro-provider-import',
    v: 1,
    base_url: 'https://a.example',
    api_key: 'key',
    name: 'A',
  }
  location.hash = `payload=${btoa(JSON.stringify(link))}`
  const replace = vi.fn()
  const page = defineComponent(() => {
    provide(routerKey, { replace } as never)
    return () => h(ConnectProvider)
  })
  const answers = { 'GET /providers': [{ id: 'of-a-colleague', name: 'A' }], 'POST /providers': 409 }
  const { wrapper, calls } = await mountWithAnswers(page, {}, answers)
  const told = vi.spyOn(toast, 'error')
  await wrapper.findAll('button')[1]!.trigger('click')
  await vi.waitFor(() => expect(told).toHaveBeenCalled())
  expect(replace).not.toHaveBeenCalledWith(expect.objectContaining({ name: 'providers' }))
  expect(calls).toEqual(['POST /providers'])
})
