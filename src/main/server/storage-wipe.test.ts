import { expect, it, vi } from 'vitest'
import { createStorageWipe } from './storage-wipe'

it('clears the storage only when the document that follows a sign-out asks, and only once', async () => {
  const clearPageStorage = vi.fn(async () => {})
  const { schedule, answer } = createStorageWipe({ clearPageStorage })
  expect(await answer('GET', '/login')).toBeUndefined()
  schedule()
  expect(await answer('POST', '/wipe-storage')).toBeUndefined()
  expect(await answer('GET', '/')).toBeUndefined()
  expect(await answer('GET', '/login')).toBeDefined()
  expect(clearPageStorage).not.toHaveBeenCalled()
  expect((await answer('POST', '/wipe-storage'))?.status).toBe(204)
  expect(await answer('POST', '/wipe-storage')).toBeUndefined()
  expect(clearPageStorage).toHaveBeenCalledOnce()
  schedule('/')
  expect([await answer('GET', '/login'), await answer('GET', '/')]).toEqual([undefined, expect.any(Response)])
})

it('lets the sign-in page through after a wipe that failed', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { schedule, answer } = createStorageWipe({
    clearPageStorage: () => Promise.reject(new Error('busy')),
  })
  schedule()
  await answer('GET', '/login')
  expect((await answer('POST', '/wipe-storage'))?.status).toBe(500)
  expect(await answer('GET', '/login')).toBeUndefined()
  expect(logged).toHaveBeenCalledOnce()
  logged.mockRestore()
})
