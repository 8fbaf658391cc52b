/*
 * Checks that the user store restores the profile from local storage, falling back to defaults,
 * and writes changes back.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { useUserStore } from './user'

beforeEach(() => {
  localStorage.clear()
  setActivePinia(createPinia())
})

it.each([
  ['{"userInfo":{"id":"7","username":"elena"}}', '7 elena UTC'],
  ['{"userInfo":null}', '  UTC'],
  ['{"userInfo', '  UTC'],
])('knows who was here last: %s', (stored, expected) => {
  // Must come before `useUserStore()`, which reads the storage once, when the store is created.
  localStorage.setItem('user', stored)
  const { id, username, timezone } = useUserStore().userInfo
  expect([id, username, timezone].join(' ')).toBe(expected)
})

it('remembers who is here', () => {
  useUserStore().patchUserInfo({ id: '7' })
  expect(JSON.parse(localStorage.getItem('user')!).userInfo.id).toBe('7')
})
