import { beforeEach, expect, it, vi } from 'vitest'
import { restoreLocalStorage, storeLocal } from './kept-storage'
import { clearKeptValues, keepValue, readKeptValue } from './kept-values'

const PINS = 'pinned-bot-ids'
const CHOICES = 'chat-composer-choices'

/** The browser's process dies before it has written the latest changes of local storage to the disk. */
function crashWith(stored: Record<string, string>) {
  localStorage.clear()
  for (const [key, text] of Object.entries(stored)) localStorage.setItem(key, text)
}

beforeEach(() => {
  clearKeptValues()
  crashWith({})
})

it('makes up for what local storage has lost in a crash, removals too', () => {
  storeLocal(PINS, '["atlas"]')
  storeLocal(CHOICES, '[1]')
  storeLocal(CHOICES, null)
  crashWith({ [PINS]: '[]', [CHOICES]: '[1]', theme: 'dark' })
  restoreLocalStorage()
  expect({ ...localStorage }).toMatchObject({ [PINS]: '["atlas"]', theme: 'dark' })
  expect(localStorage.getItem(CHOICES)).toBeNull()
})

it('never undoes a change that only the copy has missed', () => {
  storeLocal(PINS, '["atlas"]')
  const copy = readKeptValue(`stored:${PINS}`)
  storeLocal(PINS, '["mira"]')
  // The window was closed, or the disk was full, before the copy was written.
  keepValue(`stored:${PINS}`, copy)
  restoreLocalStorage()
  expect(localStorage.getItem(PINS)).toBe('["mira"]')

  storeLocal(PINS, '["kai"]')
  crashWith({ [PINS]: '["mira"]' })
  restoreLocalStorage()
  expect(localStorage.getItem(PINS)).toBe('["kai"]')
})

it('has a value again that a full storage has refused', () => {
  storeLocal(PINS, '["atlas"]')
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  storeLocal(PINS, '["mira"]')
  full.mockRestore()
  storeLocal(CHOICES, '[1]')
  restoreLocalStorage()
  expect(localStorage.getItem(PINS)).toBe('["mira"]')
})

it('brings nothing back once the person is forgotten', () => {
  storeLocal(PINS, '["atlas"]')
  clearKeptValues()
  crashWith({})
  restoreLocalStorage()
  expect(localStorage.getItem(PINS)).toBeNull()
})
