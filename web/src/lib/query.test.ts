import { PiniaColada, useQueryCache } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { defineComponent } from 'vue'
import { useQuery } from './query'

it.each([
  [[true, false], 1],
  [[false, true], 1],
  [[true, true], 1],
  [[true, true, false], 1],
  [[undefined, false], 1],
  [[false, false], 0],
])('with readers enabled as %j, an invalidation reads %i times', async (readers, reads) => {
  const query = vi.fn(async () => 'cards')
  const pinia = createPinia()
  const Page = defineComponent(() => {
    for (const enabled of readers)
      useQuery(() => ({ key: ['methods'], query, ...(enabled !== undefined && { enabled }) }))
    return () => null
  })
  const page = mount(Page, { global: { plugins: [pinia, PiniaColada] } })
  await flushPromises()
  query.mockClear()
  await useQueryCache(pinia).invalidateQueries({ key: ['methods'] })
  expect(query).toHaveBeenCalledTimes(reads)
  page.unmount()
})
