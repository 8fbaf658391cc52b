/*
 * Plays the page's requests against `answer` one by one, since each reply depends on the step that
 * earlier calls have reached: scheduled, document served, clearing, done. Whether the document
 * puts the storage back or leaves it empty shows in the `kept` list of its text. A second wipe
 * over the same platform stands for the next start: it knows of the first only by the mark in
 * their shared folder.
 */
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '../temporary-folder.fixtures'
import { createStorageWipe } from './storage-wipe'

/**
 * No test passes `isSignOut`, so the mark always says that somebody stays signed in, and neither
 * this address nor `clearCookies` comes into use.
 */
const serverUrl = () => 'http://localhost:1/api'
const platformWith = (clearPageStorage: () => Promise<void>) => ({
  userDataFolder: temporaryFolder(),
  clearCookies: async () => {},
  clearPageStorage,
})

it('clears the storage only when the document that follows a sign-out asks, and only once', async () => {
  const clearPageStorage = vi.fn(async () => {})
  const { schedule, answer } = createStorageWipe(platformWith(clearPageStorage), serverUrl)
  expect(await answer('GET', '/login')).toBeUndefined()
  schedule('/login')
  expect(await answer('POST', '/wipe-storage')).toBeUndefined()
  expect(await answer('GET', '/assets/app.js')).toBeUndefined()
  expect(await answer('GET', '/login')).toBeDefined()
  expect(clearPageStorage).not.toHaveBeenCalled()
  expect((await answer('POST', '/wipe-storage'))?.status).toBe(204)
  // The step stays 'clearing' until a page is asked for, and only 'document-served' accepts this
  // request.
  expect(await answer('POST', '/wipe-storage')).toBeUndefined()
  expect(clearPageStorage).toHaveBeenCalledOnce()
})

it('empties the storage for whatever page comes after a sign-out, such as a reload', async () => {
  const clearPageStorage = vi.fn(async () => {})
  const { schedule, answer } = createStorageWipe(platformWith(clearPageStorage), serverUrl)
  schedule('/login')
  // `/` isn't the scheduled `/login`, so the page may not have removed the user's data yet, and
  // nothing is kept.
  expect(await (await answer('GET', '/'))?.text()).toContain('kept = []')
  expect((await answer('POST', '/wipe-storage'))?.status).toBe(204)
  expect(await answer('GET', '/')).toBeUndefined()
  expect(await answer('GET', '/login')).toBeUndefined()
})

it('lets the sign-in page through after a wipe that failed', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { schedule, answer } = createStorageWipe(
    platformWith(() => Promise.reject(new Error('busy'))),
    serverUrl,
  )
  schedule('/login')
  await answer('GET', '/login')
  expect((await answer('POST', '/wipe-storage'))?.status).toBe(500)
  // A page request ends the clearing step whatever its outcome; otherwise a failed wipe would keep
  // the user from signing in.
  expect(await answer('GET', '/login')).toBeUndefined()
  expect(logged).toHaveBeenCalledOnce()
  logged.mockRestore()
})

it('empties the storage at the next start when a crash came first', async () => {
  const cleared: string[] = []
  const platform = {
    ...platformWith(async () => void cleared.push('storage')),
    clearPageTraces: async () => void cleared.push('traces'),
  }
  const first = createStorageWipe(platform, serverUrl)
  first.schedule('/login')
  const keeping = await (await first.answer('GET', '/login'))?.text()
  // The mark is read on creation, so this has to come after `schedule`.
  const second = createStorageWipe(platform, serverUrl)
  const emptying = await (await second.answer('GET', '/'))?.text()
  expect([keeping, emptying]).toEqual([
    expect.stringContaining('kept = [localStorage, sessionStorage]'),
    expect.stringContaining('kept = []'),
  ])
  await second.answer('POST', '/wipe-storage')
  // Traces are cleared only in an overdue wipe, and before the storage.
  expect(cleared).toEqual(['traces', 'storage'])
  expect(await second.answer('GET', '/')).toBeUndefined()
  expect(await createStorageWipe(platform, serverUrl).answer('GET', '/')).toBeUndefined()
})

it('empties the storage at the next start when a crash has cut the clearing short', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const platform = platformWith(() => Promise.reject(new Error('The browser has been closed')))
  const { schedule, answer } = createStorageWipe(platform, serverUrl)
  schedule('/login')
  await answer('GET', '/login')
  await answer('POST', '/wipe-storage')
  // No page was asked for after the failed clearing, so the mark is still there for the next
  // start.
  expect(await createStorageWipe(platform, serverUrl).answer('GET', '/')).toBeDefined()
  logged.mockRestore()
})

it('is not taken in by a reload before its end', async () => {
  let finish = () => {}
  const clearPageStorage = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)))
  const { schedule, answer } = createStorageWipe(platformWith(clearPageStorage), serverUrl)
  schedule('/login')
  await answer('GET', '/login')
  expect(await (await answer('GET', '/login'))?.text()).toContain('kept = []')
  void answer('POST', '/wipe-storage')
  const served = vi.fn()
  const page = answer('GET', '/login').then(served)
  // A timer fires after the pending promise callbacks. By now `clearPageStorage` has set `finish`,
  // and the page would have been served if it didn't wait for the clearing.
  await new Promise((resolve) => setTimeout(resolve))
  expect(served).not.toHaveBeenCalled()
  finish()
  await page
  expect(served).toHaveBeenCalledWith(undefined)
})
