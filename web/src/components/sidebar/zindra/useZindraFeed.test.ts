/*
 * Drives the feed through prepared answers, counting requests to see which calls were held back.
 */
import { expect, it } from 'vitest'
import { effectScope, ref } from 'vue'
import { operationsWorld } from '@/store/operations.fixtures'
import { useZindraFeed } from './useZindraFeed'

const APPS = 'GET /zindra/apps'
const page = (...ids: string[]) => ({
  data: ids.map((app_id) => ({ registry_id: 'tavro', app_id })),
  total: 45,
})

it('merges pages, waits for Retry after a failure, and starts anew for a search', async () => {
  const { answers, requests, pass } = await operationsWorld()
  const query = ref('')
  answers[APPS] = page('a', 'b')
  const feed = effectScope().run(() => useZindraFeed(query))!
  const ids = () => feed.items.value.map(({ app_id }) => app_id).join('')
  await pass()

  answers[APPS] = 503
  await feed.loadMore()
  // The error of the first call is still set, so this one returns without a request.
  await feed.loadMore()
  expect([ids(), requests.length]).toEqual(['ab', 2])

  // The repeated "a" keeps its place. Two pages of 30 cover the total of 45, so nothing more is
  // expected.
  answers[APPS] = page('c', 'a')
  await feed.retry()
  expect([ids(), feed.hasMore.value]).toEqual(['abc', false])

  answers[APPS] = page('z')
  query.value = 'z'
  await pass()
  expect([ids(), feed.page.value]).toEqual(['z', 1])
})
