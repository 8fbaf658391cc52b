/*
 * Checks the keys of a listbox through one shared instance: which row becomes active, what is
 * scrolled to and chosen, and which keys stay with the search field. A prevented default is the
 * sign that a key was taken.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import { type ListboxRow, useListboxKeyboard } from './useListboxKeyboard'

const header = (key: string): ListboxRow => ({ type: 'header', key, group: key })
const item = (key: string): ListboxRow => ({ type: 'item', key, option: key, posinset: 1 })

const rows = shallowRef<ListboxRow[]>([])
const onSelect = vi.fn()
const scrollToIndex = vi.fn()
const { activeIndex, onKeydown } = useListboxKeyboard({ rows, onSelect, scrollToIndex })

/** Whether the key was taken from the search field. */
function press(key: string, more: KeyboardEventInit = {}) {
  const event = new KeyboardEvent('keydown', { key, cancelable: true, ...more })
  onKeydown(event)
  return event.defaultPrevented
}
beforeEach(async () => {
  rows.value = [header('A'), item('a'), item('b'), header('C'), item('c')]
  // The watcher on the rows runs before this resolves and sets the active row back to -1, so no
  // case inherits a position.
  await nextTick()
  vi.clearAllMocks()
})

// The items sit at 1, 2 and 4. Three steps down go 1, 2, 4 past the header at 3, and steps beyond
// either end stay on the last or first item.
it.each([
  [['ArrowDown'], 1],
  [['ArrowUp'], 4],
  [['ArrowDown', 'ArrowDown', 'ArrowDown'], 4],
  [['End', 'ArrowDown'], 4],
  [['End', 'ArrowUp', 'Home', 'ArrowUp'], 1],
])('moves over headers with %o', async (keys, index) => {
  expect(keys.every((key) => press(key))).toBe(true)
  expect(activeIndex.value).toBe(index)
  await nextTick()
  expect(scrollToIndex).toHaveBeenLastCalledWith(index)
})

it('chooses only an active row, and never while a word is composed', () => {
  expect(press('Enter')).toBe(false)
  press('ArrowDown')
  expect(press('Enter', { isComposing: true })).toBe(false)
  expect(onSelect).not.toHaveBeenCalled()
  expect(press('Enter')).toBe(true)
  expect(onSelect).toHaveBeenCalledWith(item('a'), 1)
})

it('starts over with other rows, and leaves the keys to the field without any', async () => {
  press('End')
  rows.value = []
  await nextTick()
  expect(activeIndex.value).toBe(-1)
  expect([press('Home'), press('End'), press('x')]).toEqual([false, false, false])
})
