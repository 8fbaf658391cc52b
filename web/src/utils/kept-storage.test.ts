/*
 * Plays through crashes of the browser against an in-memory database and a local storage of
 * limited room. A test stores values, lets the delayed copy run, then puts back an older state of
 * the storage and restores. What comes out depends on which side has the higher `tavro:stored-at`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { restoreLocalStorage, storeLocal } from './kept-storage'

const database = vi.hoisted(() => new Map<string, unknown>())
vi.mock('./large-values', () => ({
  readLargeValue: async (key: string) => database.get(key),
  writeLargeValue: async (key: string, value: unknown) => void database.set(key, value),
}))

const storage = vi.hoisted(() => ({ room: Infinity }))
vi.mock('./safe-storage', async (original) => ({
  ...(await original<object>()),
  // Refuses silently and leaves the old value in place. Only the lengths of values count, not
  // those of keys.
  safeLocalSet(key: string, text: string) {
    const others = Object.keys(localStorage).filter((other) => other !== key)
    const size = others.reduce((sum, other) => sum + localStorage.getItem(other)!.length, text.length)
    if (size <= storage.room) localStorage.setItem(key, text)
  },
}))

const PINS = 'pinned-bot-ids'
/**
 * Outlasts both timers, 400 ms and then 100 ms. `copyTimer` outlives a test, so a copy that is
 * still due at its end could keep the next test from scheduling its own.
 */
const copied = () => vi.advanceTimersByTimeAsync(1000)
const onDisk = () => ({ ...localStorage })

/** The browser's process dies, and has only an earlier state of the storage on the disk. */
async function crash(disk: Record<string, string>) {
  localStorage.clear()
  for (const [key, text] of Object.entries(disk)) localStorage.setItem(key, text)
  await restoreLocalStorage()
}

beforeEach(() => {
  vi.useFakeTimers()
  database.clear()
  localStorage.clear()
  storage.room = Infinity
})

it('makes up for what local storage has lost in a crash, removals too, and tells those who have read it', async () => {
  storeLocal(PINS, '["atlas"]')
  storeLocal('bot-order', '["mira"]')
  const disk = onDisk()
  storeLocal(PINS, '["kai"]')
  storeLocal('bot-order', null)
  await copied()
  const onStorage = vi.fn()
  window.addEventListener('storage', ({ key, newValue }) => onStorage(key, newValue))
  await crash(disk)
  expect(localStorage.getItem(PINS)).toBe('["kai"]')
  expect(localStorage.getItem('bot-order')).toBeNull()
  expect(onStorage).toHaveBeenCalledWith(PINS, '["kai"]')
})

it.each([
  ['the copy has missed', () => {}],
  ['was made after the clock was put back', () => vi.setSystemTime(Date.now() - 86_400_000)],
])('never undoes a change that %s', async (_name, before) => {
  storeLocal(PINS, '["atlas"]')
  await copied()
  before()
  // The copy is not due yet when the restore runs, so only the time protects this value. With the
  // clock a day back, it is the last time plus one, which is still higher than the copy's.
  storeLocal(PINS, '["mira"]')
  await restoreLocalStorage()
  expect(localStorage.getItem(PINS)).toBe('["mira"]')
  await copied()
  await crash({ [PINS]: '["atlas"]' })
  expect(localStorage.getItem(PINS)).toBe('["mira"]')
})

it('copies what another window stored while this one hung', async () => {
  storeLocal(PINS, '["mira"]')
  // The news waits behind the timer that is due.
  vi.advanceTimersToNextTimer()
  // Falls into the 100 ms after the first timer, so the copy of the whole storage still takes it
  // in.
  localStorage.setItem('theme', 'dark')
  await copied()
  await crash({})
  expect(onDisk()).toMatchObject({ [PINS]: '["mira"]', theme: 'dark' })
})

it('never puts the values of two persons together', async () => {
  storeLocal('user', 'elena')
  storeLocal('chat-composer-choices', 'of elena')
  const disk = onDisk()
  storeLocal('chat-composer-choices', null)
  storeLocal('user', 'tomas')
  await copied()
  await crash(disk)
  // The old choices are missing from the copy, and a key that only the storage has is removed.
  expect(onDisk()).toEqual({ user: 'tomas', 'tavro:stored-at': expect.any(String) })
})

it('makes up for a loss also in a storage that was full', async () => {
  storeLocal(PINS, '["atlas"]')
  storeLocal('bot-order', 'x'.repeat(900))
  const disk = onDisk()
  storeLocal('bot-order', null)
  storeLocal(PINS, 'y'.repeat(800))
  await copied()
  // The disk holds 900 characters in `bot-order`. Unless these are removed first, the 800 for the
  // pins don't fit into 1000, and the old pins would stay.
  storage.room = 1000
  await crash(disk)
  expect(localStorage.getItem(PINS)).toHaveLength(800)
})

// None of these is a safe integer, so each counts as 0: the next change takes the clock's time,
// and after the crash the copy is the newer side.
it.each(['junk', 'Infinity', '1e300', '{}'])('works on after "%s" in place of the time', async (time) => {
  localStorage.setItem('tavro:stored-at', time)
  storeLocal(PINS, '["mira"]')
  await copied()
  await crash({ [PINS]: '[]', 'tavro:stored-at': time })
  expect(localStorage.getItem(PINS)).toBe('["mira"]')
})
