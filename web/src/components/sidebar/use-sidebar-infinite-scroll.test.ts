/*
 * Drives the infinite scroll against a made-up list whose height follows from its rows. follow
 * starts the composable with a loadMore that counts its calls and lets each test decide what a
 * page brings. Time is faked, so settle can let all pending loads run before the counts are
 * checked. The shared list is reset before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import { useSidebarInfiniteScroll } from './use-sidebar-infinite-scroll'

const ROW_PX = 30
const list = reactive({ rows: 0, cursor: 'page 1' as string | null, loading: false })
let calls = 0
let scope = effectScope()

/** A list that is 100 px high and shows a placeholder while it loads. */
const scrollEl = document.createElement('div')
// Loading adds three rows of placeholder, so 2 rows are 100 px high at rest and 150 while a page
// loads.
Object.defineProperties(scrollEl, {
  clientHeight: { value: 100 },
  scrollHeight: { get: () => Math.max(100, list.rows * ROW_PX + (list.loading ? 3 * ROW_PX : 0)) },
})

/** Reports at once that the list is on screen. */
class OnScreen {
  constructor(private readonly report: (changes: object[]) => void) {}
  observe(target: Element) {
    this.report([{ target, isIntersecting: true, time: 0 }])
  }
  disconnect() {}
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('IntersectionObserver', OnScreen)
  scrollEl.scrollTop = 0
  Object.assign(list, { rows: 0, cursor: 'page 1', loading: false })
  calls = 0
  scope = effectScope()
})
afterEach(() => {
  // Without this, watchers of a finished test would react when the next one resets the list.
  scope.stop()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function follow(answer: () => void) {
  const element = reactive({ current: null as HTMLElement | null })
  scope.run(() =>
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
  )
  // The element arrives after the composable has started, as it does when a component mounts.
  element.current = scrollEl
}

const settle = () => vi.advanceTimersByTimeAsync(2000)

async function scrollTo(top: number) {
  scrollEl.scrollTop = top
  scrollEl.dispatchEvent(new Event('scroll'))
  await settle()
}

it('loads page after page until the list reaches well below its room', async () => {
  follow(() => {
    list.rows += 2
    list.cursor = `page ${calls + 1}`
  })
  await settle()
  // Ten rows end 300 - 100 = 200 px below the view, which still counts as near; twelve leave 260,
  // and loading stops.
  expect([calls, list.rows]).toEqual([6, 12])
})

it('goes on when a page brings no row to show, and stops at the last one', async () => {
  follow(() => {
    // No row ever comes, so the changing cursor is the sole sign of progress, until null ends the
    // list.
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

  // A row from elsewhere changes the item count, which permits exactly one more try.
  list.rows = 3
  await settle()
  expect(calls).toBe(2)
})

it('loads a page near the end, and after a failure only when the reader comes back there', async () => {
  let isFailing = false
  follow(() => {
    if (isFailing) return
    list.rows += 50
    list.cursor = `page ${calls + 1}`
  })
  await settle()
  // 50 rows are 1500 px, so 400 are left below the view at 1000, too many to load. At 1210 there
  // are 190.
  await scrollTo(1000)
  expect(calls).toBe(1)

  isFailing = true
  // The first stop asks and fails; the other two stay near the end and must not ask again.
  for (const top of [1210, 1220, 1230]) await scrollTo(top)
  expect(calls).toBe(2)
  isFailing = false
  // Going up to 500 leaves 900 px below, which clears the failure, so the return to 1210 loads.
  for (const top of [500, 1210]) await scrollTo(top)
  expect([calls, list.rows]).toEqual([3, 100])
})
