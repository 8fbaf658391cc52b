import { afterEach, beforeEach, expect, it } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import {
  shouldPrefetchToFillViewport,
  shouldShowLoadMoreSentinel,
  useSidebarInfiniteScroll,
} from './use-sidebar-infinite-scroll'

const ROW_PX = 30
const list = reactive({ rows: 0, cursor: 'page 1' as string | null, loading: false })
let calls = 0
let scope = effectScope()

/** A list that is 100 px high and shows a placeholder while it loads. */
const scrollEl = document.createElement('div')
Object.defineProperties(scrollEl, {
  clientHeight: { value: 100 },
  scrollHeight: { get: () => Math.max(100, list.rows * ROW_PX + (list.loading ? 3 * ROW_PX : 0)) },
})

beforeEach(() => {
  Object.assign(list, { rows: 0, cursor: 'page 1', loading: false })
  calls = 0
  scope = effectScope()
})
afterEach(() => scope.stop())

function follow(answer: () => void) {
  const element = reactive({ current: null as HTMLElement | null })
  const paging = scope.run(() =>
    useSidebarInfiniteScroll({
      scrollEl: () => element.current,
      hasMore: () => list.cursor !== null,
      loading: () => list.loading,
      progressCursor: () => list.cursor,
      itemCount: () => list.rows,
      async loadMore() {
        calls++
        list.loading = true
        await nextTick()
        answer()
        list.loading = false
      },
    }),
  )!
  element.current = scrollEl
  return paging
}

async function settle() {
  for (let turn = 0; turn < 50; turn++) await nextTick()
}

it('loads page after page until the list fills its room', async () => {
  const { showSentinel } = follow(() => {
    list.rows += 2
    list.cursor = `page ${calls + 1}`
  })
  await settle()
  expect([calls, list.rows, showSentinel.value]).toEqual([2, 4, true])
})

it('goes on when a page brings no row to show, and stops at the last one', async () => {
  follow(() => {
    list.cursor = calls < 4 ? `page ${calls + 1}` : null
  })
  await settle()
  expect(calls).toBe(4)
})

it('asks once when the server fails, though its placeholder came and went', async () => {
  list.rows = 2
  follow(() => {})
  await settle()
  expect(calls).toBe(1)

  list.rows = 3
  await settle()
  expect(calls).toBe(2)
})

it('asks again on a scroll near the end after a page, but not after a failure', async () => {
  let isFailing = false
  const { loadMoreSentinel } = follow(() => {
    if (!isFailing) list.rows += 50
  })
  let endTop = 1400
  loadMoreSentinel.value = Object.assign(document.createElement('div'), {
    getBoundingClientRect: () => new DOMRect(0, endTop, 100, 1),
  })
  await settle()

  endTop = 0
  isFailing = true
  for (let step = 0; step < 3; step++) {
    scrollEl.dispatchEvent(new Event('scroll'))
    await settle()
  }
  expect(calls).toBe(2)
})

it.each([
  [500, 500, false, true],
  [501, 500, true, false],
  [500, 0, false, false],
])('decides for %i px of content in %i px', (contentHeight, viewportHeight, sentinel, prefetch) => {
  const state = { hasMore: true, loading: false, contentHeight, viewportHeight }
  expect(shouldShowLoadMoreSentinel(state)).toBe(sentinel)
  expect(shouldPrefetchToFillViewport(state)).toBe(prefetch)
})
