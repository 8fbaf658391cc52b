/*
 * Checks `useQuery` where several readers share one cache entry: how often an invalidation reads,
 * through whose function, and what the entry keeps once readers have left. The first test puts its
 * readers into one component; the others use `mountReaders`, which gives each its own, so that one
 * can leave alone. Each mount gets a new Pinia and with it an empty cache.
 */
import { PiniaColada, useQueryCache } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { defineComponent, h, onBeforeUnmount, ref } from 'vue'
import { useQuery } from './query'

// One enabled reader is enough, wherever it stands, and several still cause a single read. For
// `undefined` the option is left out altogether, which counts as enabled.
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
  // Forgets the reads of the mount, so that only those of the invalidation count.
  query.mockClear()
  await useQueryCache(pinia).invalidateQueries({ key: ['methods'] })
  expect(query).toHaveBeenCalledTimes(reads)
  page.unmount()
})

/** Readers of one entry, each in a component of its own that goes when its name leaves `shown`. */
async function mountReaders(...names: string[]) {
  const pinia = createPinia()
  const shown = ref(names)
  const id = ref(1)
  const reads: string[] = []
  const Reader = defineComponent(
    (props: { name: string }) => {
      const { data } = useQuery({
        key: () => ['card', id.value],
        enabled: () => true,
        // `push` returns the new length, so the answer is the number of reads so far: 1 after a
        // first read shared by both readers.
        query: async () => reads.push(props.name),
      })
      // Uses the answer once more while the component leaves, when its key may already have
      // changed.
      onBeforeUnmount(() => data.value)
      return () => null
    },
    { props: ['name'] },
  )
  const Page = () => shown.value.map((name) => h(Reader, { name, key: name }))
  const page = mount(Page, { global: { plugins: [pinia, PiniaColada] } })
  await flushPromises()
  return { page, shown, id, reads, cache: useQueryCache(pinia) }
}

it('keeps the answer of readers that left, but none of their functions', async () => {
  const { page, cache } = await mountReaders('page', 'dialog')
  const entry = cache.get(['card', 1])!
  page.unmount()
  expect(Object.values(entry.options!).filter((value) => typeof value === 'function')).toEqual([])
  expect(entry.state.value.data).toBe(1)
  expect(entry.stale).toBe(false)
})

it('reads through the reader that stays', async () => {
  const { shown, reads, cache } = await mountReaders('page', 'dialog')
  shown.value = ['page']
  await flushPromises()
  // Emptied in place, since the query functions hold this same array.
  reads.length = 0
  await cache.invalidateQueries({ key: ['card'] })
  expect(reads).toEqual(['page'])
})

it('lets go of a reader whose key changes as it leaves', async () => {
  const { page, id, cache } = await mountReaders('page')
  // No tick passes before the unmount, so the reader's last look at `data` already meets key 2.
  id.value = 2
  page.unmount()
  expect(cache.getEntries({ active: true })).toEqual([])
})
