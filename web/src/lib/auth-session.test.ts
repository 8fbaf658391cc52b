import { expect, it, vi } from 'vitest'
import { safeLocalSet, safeSessionSet } from '@/utils/safe-storage'
import { forgetPerson } from './auth-session'

// The page stores nothing after this, so that each case needs a file of its own.
it('forgets all that is stored of a person, whoever stored it, and leaves the device its own', () => {
  const load = vi.spyOn(window.location, 'replace').mockImplementation(() => {})
  for (const key of ['theme', 'bot-order', 'a-key-that-nobody-has-listed']) {
    localStorage.setItem(key, 'stored')
    sessionStorage.setItem(key, 'stored')
  }
  load.mockImplementation(() => {
    safeLocalSet('late', 'stored')
    safeSessionSet('late', 'stored')
  })
  void forgetPerson('/login')
  expect(load).toHaveBeenCalledWith('/login')
  expect([{ ...localStorage }, { ...sessionStorage }]).toEqual([{ theme: 'stored' }, { theme: 'stored' }])
})
