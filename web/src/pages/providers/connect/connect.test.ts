import { expect, it, vi } from 'vitest'
import { defineComponent, h, provide } from 'vue'
import { routerKey } from 'vue-router'
import { mountWithAnswers } from '@/lib/answering-server.fixtures'
import ConnectProvider from './index.vue'

it('opens the provider of an import link although the answer to its creation was lost', async () => {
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
  const stored: object[] = []
  const { wrapper } = await mountWithAnswers(
    page,
    {},
    {
      get 'GET /providers'() {
        return [...stored]
      },
      get 'POST /providers'() {
        stored.push({ id: 'new', name: 'A' })
        return 504
      },
    },
  )
  await wrapper.findAll('button')[1]!.trigger('click')
  await vi.waitFor(() =>
    expect(replace).toHaveBeenCalledWith({ name: 'providers', query: { provider: 'new' } }),
  )
})
