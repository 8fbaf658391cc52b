import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '../temporary-folder.fixtures'
import { createStorageWipe } from './storage-wipe'

it('clears the storage only when the document that follows a sign-out asks, and only once', async () => {
  const clearPageStorage = vi.fn(async () => {})
  const { schedule, answer } = createStorageWipe({ clearPageStorage, userDataFolder: temporaryFolder() })
  expect(await answer('GET', '/login')).toBeUndefined()
  schedule()
  expect(await answer('POST', '/wipe-storage')).toBeUndefined()
  expect(await answer('GET', '/assets/app.js')).toBeUndefined()
  expect(await answer('GET', '/login')).toBeDefined()
  expect(clearPageStorage).not.toHaveBeenCalled()
  expect((await answer('POST', '/wipe-storage'))?.status).toBe(204)
  expect(await answer('POST', '/wipe-storage')).toBeUndefined()
  expect(clearPageStorage).toHaveBeenCalledOnce()
})

it('empties the storage for whatever page comes after a sign-out, such as a reload', async () => {
  const clearPageStorage = vi.fn(async () => {})
  const { schedule, answer } = createStorageWipe({ clearPageStorage, userDataFolder: temporaryFolder() })
  schedule()
  expect(await (await answer('GET', '/'))?.text()).toContain('kept = []')
  expect((await answer('POST', '/wipe-storage'))?.status).toBe(204)
  expect(await answer('GET', '/')).toBeUndefined()
  expect(await answer('GET', '/login')).toBeUndefined()
})

it('lets the sign-in page through after a wipe that failed', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { schedule, answer } = createStorageWipe({
    clearPageStorage: () => Promise.reject(new Error('busy')),
    userDataFolder: temporaryFolder(),
  })
  schedule()
  await answer('GET', '/login')
  expect((await answer('POST', '/wipe-storage'))?.status).toBe(500)
  expect(await answer('GET', '/login')).toBeUndefined()
  expect(logged).toHaveBeenCalledOnce()
  logged.mockRestore()
})

it('empties the storage at the next start when a crash came first', async () => {
  const cleared: string[] = []
  const platform = {
    userDataFolder: temporaryFolder(),
    clearPageStorage: async () => void cleared.push('storage'),
    clearPageTraces: async () => void cleared.push('traces'),
  }
  const first = createStorageWipe(platform)
  first.schedule()
  const keeping = await (await first.answer('GET', '/login'))?.text()
  const second = createStorageWipe(platform)
  const emptying = await (await second.answer('GET', '/'))?.text()
  expect([keeping, emptying]).toEqual([
    expect.stringContaining('kept = [localStorage, sessionStorage]'),
    expect.stringContaining('kept = []'),
  ])
  await second.answer('POST', '/wipe-storage')
  expect(cleared).toEqual(['traces', 'storage'])
  expect(await second.answer('GET', '/')).toBeUndefined()
  expect(await createStorageWipe(platform).answer('GET', '/')).toBeUndefined()
})

it('empties the storage at the next start when a crash has cut the clearing short', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const platform = {
    userDataFolder: temporaryFolder(),
    clearPageStorage: () => Promise.reject(new Error('The browser has been closed')),
  }
  const { schedule, answer } = createStorageWipe(platform)
  schedule()
  await answer('GET', '/login')
  await answer('POST', '/wipe-storage')
  expect(await createStorageWipe(platform).answer('GET', '/')).toBeDefined()
  logged.mockRestore()
})
