import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { forgetPerson, notifyAuthSessionCleared } from '@/lib/auth-session'
import { useUserStore } from '@/store/user'
import { clearKeptValues } from '@/utils/kept-values'
import { confirmPerson, expectPerson, followAuthSession } from './person'

vi.mock('@/lib/auth-session', async (original) => ({
  ...(await original<object>()),
  forgetPerson: vi.fn(() => new Promise(() => {})),
}))

/** Answers the calls for the person who is there, in their order. */
const answers: ((id: string) => void)[] = []
const answer = async (id: string) => {
  await vi.waitFor(() => expect(answers).not.toEqual([]))
  answers.shift()!(id)
}

beforeEach(() => {
  localStorage.clear()
  clearKeptValues()
  setActivePinia(createPinia())
  expectPerson()
  vi.stubGlobal('fetch', () => new Promise((resolve) => answers.push((id) => resolve(Response.json({ id })))))
})

it('asks once who is there, and keeps what belongs to the same person', async () => {
  useUserStore().patchUserInfo({ id: 'elena' })
  const both = Promise.all([confirmPerson(), confirmPerson()])
  await answer('elena')
  await both
  await confirmPerson()
  expect(answers).toEqual([])
  expect(forgetPerson).not.toHaveBeenCalled()
})

it('asks again when the sign-in has expired meanwhile, and lets nobody else in', async () => {
  followAuthSession()
  useUserStore().patchUserInfo({ id: 'elena' })
  const onConfirmed = vi.fn()
  void confirmPerson('/settings').then(onConfirmed)
  notifyAuthSessionCleared('unauthorized')
  await answer('elena')
  await answer('tomas')
  await vi.waitFor(() => expect(forgetPerson).toHaveBeenCalledWith('/settings'))
  expect(onConfirmed).not.toHaveBeenCalled()
  expect(useUserStore().userInfo.id).toBe('elena')
})

it('knows whose texts were kept, also when a killed browser has lost its local storage', async () => {
  const first = confirmPerson()
  await answer('elena')
  await first
  localStorage.clear()
  setActivePinia(createPinia())
  expectPerson()
  void confirmPerson('/restarted')
  await answer('tomas')
  await vi.waitFor(() => expect(forgetPerson).toHaveBeenCalledWith('/restarted'))
})
