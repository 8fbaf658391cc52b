import { beforeEach, expect, it } from 'vitest'
import { restoreLocalStorage, storeLocal } from './kept-storage'
import { clearKeptValues } from './kept-values'

const PINS = 'pinned-bot-ids'
const CHOICES = 'chat-composer-choices'

/** The browser's process dies before it has written the latest changes of local storage to the disk. */
function crashWith(stored: Record<string, string>) {
  sessionStorage.clear()
  localStorage.clear()
  for (const [key, text] of Object.entries(stored)) localStorage.setItem(key, text)
}

beforeEach(() => {
  clearKeptValues()
  crashWith({})
})

it('makes up for what local storage has lost in a crash, removals too', async () => {
  storeLocal(PINS, '["atlas"]')
  storeLocal(CHOICES, '[1]')
  storeLocal(CHOICES, null)
  crashWith({ [PINS]: '[]', [CHOICES]: '[1]', theme: 'dark' })
  await restoreLocalStorage()
  expect({ ...localStorage }).toEqual({ [PINS]: '["atlas"]', theme: 'dark' })
})

it('leaves local storage alone after a reload, when it is the newer one', async () => {
  await restoreLocalStorage()
  storeLocal(PINS, '["atlas"]')
  localStorage.setItem(PINS, '["mira"]')
  await restoreLocalStorage()
  expect(localStorage.getItem(PINS)).toBe('["mira"]')
})

it('brings nothing back once the person is forgotten', async () => {
  storeLocal(PINS, '["atlas"]')
  clearKeptValues()
  crashWith({})
  await restoreLocalStorage()
  expect(localStorage.getItem(PINS)).toBeNull()
})
