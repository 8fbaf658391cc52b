/*
 * Tests the memory list, its search, the model choice and two dialogs against an SDK whose calls
 * stay open until the test settles them. Held calls land in `requests` in the order in which they
 * were sent, and a test answers or fails them by index, which lets it play late, crossed and
 * refused answers. The array is emptied after each test, so indexes start at 0 again. Composables
 * run inside an empty component that gives them their plugins, while dialogs are attached to the
 * page and found through `document`.
 */
import { PiniaColada } from '@pinia/colada'
import type { MemoryItem } from '@tavro/sdk'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { i18n } from '@/i18n'
import { useMemoryGroups } from './memory-groups'
import MemoryCompact from './memory-compact.vue'
import MemoryDialog from './memory-dialog.vue'
import { memoryConfidence, useMemoryFilter } from './memory-layers'
import { useBotMemory } from './useBotMemory'
import { useMemoryModel } from './useMemoryModels'
import { useMemorySearch } from './useMemorySearch'

/** The requests that were sent; each test answers them in an order of its own. */
const requests = vi.hoisted(
  () => [] as { body?: unknown; answer: (data: unknown) => void; fail: (status?: number) => void }[],
)
// The real module is spread first and the held calls replace its members after that, so an SDK
// function that is not named here stays the real one.
vi.mock('@tavro/sdk', async (original) => {
  const held = ({ body }: { body?: unknown }) =>
    new Promise((resolve, reject) => {
      // `answer` wraps its data as the SDK does, in an object with `data`; `fail` rejects with a
      // bare status, 403 unless the test gives another.
      requests.push({ body, answer: (data) => resolve({ data }), fail: (status = 403) => reject({ status }) })
    })
  return {
    ...(await original<object>()),
    getBotsByBotIdMemory: held,
    postBotsByBotIdMemory: held,
    postBotsByBotIdMemorySearch: held,
    postBotsByBotIdMemoryCompact: held,
    putBotsByBotIdSettings: held,
    // Reading the settings is not held, so the model tests start from the saved model 'former' and
    // `requests` holds only their writes.
    getBotsByBotIdSettings: async () => ({ data: { memory_llm_model_id: 'former' } }),
  }
})
// Unmounting ends the scopes of the composables and takes attached dialogs out of the page, which
// the next test searches through `document`.
enableAutoUnmount(afterEach)
afterEach(() => {
  // Emptied in place, because the mocked calls push to this same array.
  requests.length = 0
  vi.useRealTimers()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

/**
 * Composables that inject plugins or use lifecycle hooks need a running setup. It runs
 * synchronously within `mount`, so `result` is set before it is returned.
 */
function inComponent<Result>(use: () => Result): Result {
  let result!: Result
  function setup() {
    result = use()
    return () => null
  }
  mount({ setup }, { global: { plugins: [i18n, createPinia(), PiniaColada] } })
  return result
}

// The time is 12:00 on May 10 in Tokyo, but 20:00 on May 9 in Los Angeles. 'before', made at
// 14:00Z on May 9, is 23:00 of the day before in Tokyo and 07:00 of the same day in Los Angeles.
// 'old' even falls into another year there.
it.each([
  ['Asia/Tokyo', ['Today: late, early, undated', 'Yesterday: before', 'Jan 1: old']],
  ['America/Los_Angeles', ['Today: late, early, before, undated', 'Dec 31, 2025: old']],
])('puts memories under their day in %s', (zone, expected) => {
  vi.stubEnv('TZ', zone)
  vi.setSystemTime('2026-05-10T03:00Z')
  // 'undated' sorts as the oldest and yet belongs to today, so it comes last in today's group. The
  // `updated_at` of 'before', 02:30Z, is later than the creation of 'late' at 02:00Z and gives
  // `lastUpdatedAt`.
  const memories = [
    { id: 'undated' },
    { id: 'old', created_at: '2026-01-01T02:00Z' },
    { id: 'early', created_at: '2026-05-09T23:00Z' },
    { id: 'before', created_at: '2026-05-09T14:00Z', updated_at: '2026-05-10T02:30Z' },
    { id: 'late', created_at: '2026-05-10T02:00Z' },
  ]
  const { groups, stats } = inComponent(() => useMemoryGroups(memories, 'en'))
  expect(groups.value.map(({ label, items }) => `${label}: ${items.map(({ id }) => id).join(', ')}`)).toEqual(
    expected,
  )
  expect(stats.value).toEqual({ totalCount: 5, lastUpdatedAt: '2026-05-10T02:30Z' })
})

it('draws thirty at a time, keeps them when the list is read again, and can start again', () => {
  // Four values in turn over 80 memories make 20 of each. Only the exact 'identity' is kept as a
  // layer; the other 60 count as 'note'.
  const layers = ['identity', 'Identity', 'all', undefined]
  const memories = Array.from({ length: 80 }, (_, index): MemoryItem => ({
    created_at: '2026-05-10T02:00Z',
    metadata: { layer: layers[index % 4] },
  }))
  const list = ref(memories)
  const { activeLayer, filtered, layerCounts } = useMemoryFilter(list)
  const { groups, hasMore, showFirst, showMore } = inComponent(() => useMemoryGroups(filtered, 'en'))
  const drawn = () => [groups.value.flatMap(({ items }) => items).length, hasMore.value]
  expect(layerCounts.value).toMatchObject({ all: 80, identity: 20, note: 60, context: 0 })
  showMore()
  expect(drawn()).toEqual([60, true])
  // A new array with the same entries stands for a reload: the 60 that are drawn must not fall
  // back to 30.
  list.value = [...memories]
  expect(drawn()).toEqual([60, true])
  activeLayer.value = 'note'
  showFirst()
  expect(drawn()).toEqual([30, true])
  // The 'note' layer has 60 entries, so the second batch reaches its end and `hasMore` turns
  // false.
  showMore()
  expect(drawn()).toEqual([60, false])
})

it('reads a confidence from a number or from the start of a text', () => {
  const read = (confidence: number | string) => memoryConfidence({ metadata: { confidence } })
  expect([0, '0.9 or so', 'high', '1e999'].map(read)).toEqual([0, 0.9, null, null])
})

it('does not bring a deleted entry back with a late list', async () => {
  const { memories, loadMemories } = inComponent(() => useBotMemory('mira'))
  const loads = [loadMemories(), loadMemories()]
  const kept = { id: 'kept', memory: '' }
  // The second load is answered first. The answer to the first load comes after it, still lists
  // the deleted entry, and must be dropped as a whole. The entry without an id is filtered out.
  requests[1]!.answer({ results: [kept, { memory: 'no id' }] })
  requests[0]!.answer({ results: [kept, { id: 'deleted', memory: 'gone' }] })
  await Promise.all(loads)
  expect(memories.value).toEqual([kept])
})

it('keeps the list when a read in the background fails, but not after a change', async () => {
  // The loader logs each failure, which would fill the output of the test.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { memories, loadError, loadMemories } = inComponent(() => useBotMemory('mira'))
  // Returns whether the failure became visible as an error message.
  async function readAndFail(options?: { inBackground: boolean }) {
    const load = loadMemories(options)
    requests.at(-1)!.fail()
    await load
    return loadError.value.message !== ''
  }
  const first = loadMemories()
  requests[0]!.answer({ results: [{ id: 'kept', memory: '' }] })
  await first
  expect(await readAndFail({ inBackground: true })).toBe(false)
  expect(memories.value).toHaveLength(1)
  // A failure in the foreground ends the state in which a list counts as shown, so the next
  // failure in the background is reported too, although the same call was silent before.
  expect(await readAndFail()).toBe(true)
  expect(await readAndFail({ inBackground: true })).toBe(true)
})

it('searches after a pause or on Enter, and shows only the answer to the present text', async () => {
  vi.useFakeTimers()
  const search = inComponent(() => useMemorySearch('mira'))
  search.onSearchInput('ti')
  // The second input restarts the pause, so 'ti' is never sent, and 'tide ' goes out trimmed.
  search.onSearchInput('tide ')
  await vi.advanceTimersByTimeAsync(300)
  // The new text makes the open request for 'tide' outdated. Its answer must neither fill the
  // results nor end the 'searching' state, and 100 ms are too short for the next request.
  search.onSearchInput('berth')
  requests[0]!.answer({ results: [{ memory: 'tide' }] })
  await vi.advanceTimersByTimeAsync(100)
  expect([search.searchResults.value, search.searchStatus.value]).toEqual([[], 'searching'])

  // Runs at once and stops the pause that is still under way; otherwise the next 300 ms would send
  // 'berth' a second time.
  void search.runSearch()
  await vi.advanceTimersByTimeAsync(300)
  // Blank text turns the search off, and the answer that arrives afterwards must not turn it on
  // again.
  search.onSearchInput(' ')
  requests[1]!.answer({ results: [{ memory: 'berth' }] })
  await vi.advanceTimersByTimeAsync(300)
  expect([search.searchResults.value, search.searchActive.value]).toEqual([[], false])
  expect(requests.map(({ body }) => body)).toEqual([
    { query: 'tide', limit: 20 },
    { query: 'berth', limit: 20 },
  ])
})

// Each row has the second choice, whether each save succeeds, and the model shown at the end. A
// refused save falls back to the last one confirmed: 'a' if the first save went through, else
// 'former'.
it.each([
  ['both refused', 'b', [false, false], 'former'],
  ['the first refused', 'b', [false, true], 'b'],
  ['the second refused', 'b', [true, false], 'a'],
  ['the second back to the former', 'former', [true, true], 'former'],
])('saves two choices of the memory model in turn: %s', async (_case, second, outcomes, expected) => {
  const model = inComponent(() => useMemoryModel('mira', ref(true)))
  await flushPromises()
  model.choose('a')
  model.choose(second)
  for (const [index, choice] of ['a', second].entries()) {
    await flushPromises()
    expect(model.modelId.value).toBe(second)
    // Just one new request may be there in each round: the second choice waits until the first is
    // settled. In the last row 'former' is sent, because 'a' has been saved by then.
    expect(requests.slice(index).map(({ body }) => body)).toEqual([{ memory_llm_model_id: choice }])
    if (outcomes[index]) requests[index]!.answer({ memory_llm_model_id: choice })
    else requests[index]!.fail()
  }
  await flushPromises()
  expect(model.modelId.value).toBe(expected)
})

it('has a new memory again whose saving failed after its dialog was closed', async () => {
  const dialog = mount(MemoryDialog, {
    props: { botId: 'mira', known: [] },
    global: { plugins: [i18n, createPinia()] },
    attachTo: document.body,
  })
  const field = () => document.querySelector('textarea')!
  const open = async () => {
    await dialog.vm.open()
    await flushPromises()
  }
  await open()
  field().value = 'Ana likes tea'
  // Setting the value from a script fires no input event, so the test sends one.
  field().dispatchEvent(new Event('input'))
  document.querySelector('form')!.requestSubmit()
  await flushPromises()
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await flushPromises()
  // Makes sure that the dialog is closed while the save is still open, as the failure must arrive
  // after that.
  expect(document.querySelector('textarea')).toBeNull()
  requests.at(-1)!.fail()
  await flushPromises()
  await open()
  expect(field().value).toBe('Ana likes tea')
})

it('shows no new memory again that was saved after its dialog was closed', async () => {
  const dialog = mount(MemoryDialog, {
    props: { botId: 'kai', known: [] },
    global: { plugins: [i18n, createPinia()] },
    attachTo: document.body,
  })
  const field = () => document.querySelector('textarea')!
  await dialog.vm.open()
  await flushPromises()
  field().value = 'Ana likes tea'
  field().dispatchEvent(new Event('input'))
  document.querySelector('form')!.requestSubmit()
  await flushPromises()
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await flushPromises()
  // Kept before another memory is opened, so that the answer below goes to this save whatever is
  // requested later.
  const creation = requests.at(-1)!
  // The answer arrives while the dialog shows another memory, so the draft has to be dropped
  // although it is not on screen.
  await dialog.vm.open({ id: 'x', memory: 'Other' } as never)
  await flushPromises()
  creation.answer({})
  await flushPromises()
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await flushPromises()
  await dialog.vm.open()
  await flushPromises()
  expect(field().value).toBe('')
})

/**
 * Mounting and confirming are separate steps, so that a test can let time pass between them.
 */
function openCompact() {
  const compact = mount(MemoryCompact, {
    props: { botId: 'mira' },
    global: { plugins: [i18n, createPinia()] },
    attachTo: document.body,
  })
  return async function confirm() {
    await compact.get('button').trigger('click')
    const button = '[role=dialog] [data-variant=default]'
    // The dialog is drawn outside the wrapper and not at once. Until its button exists the click
    // throws, and `waitFor` tries again.
    await vi.waitFor(() => document.querySelector<HTMLElement>(button)!.click())
  }
}

it('gives no memory a lower priority for its age when no day was chosen, after midnight either', async () => {
  // Only the date and intervals are faked; `setTimeout` stays real.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval'], now: new Date('2026-05-10T23:59:30') })
  const confirm = openCompact()
  // Goes from 23:59:30 to 00:00:30 of the next day, so a day taken at mounting is no longer today.
  vi.advanceTimersByTime(60_000)
  await confirm()
  expect(requests.map(({ body }) => body)).toEqual([{ ratio: 0.5 }])
})
