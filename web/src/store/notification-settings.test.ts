/*
 * Checks when notifications count as active, in a browser with a stubbed Notification and in a
 * desktop window with a stubbed api. The stubs must stand before the store is created, since it
 * looks for them during set-up. An empty localStorage and a new Pinia keep one case from
 * inheriting the choice of another.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useNotificationSettings } from './notification-settings'

beforeEach(() => {
  localStorage.clear()
  setActivePinia(createPinia())
})
afterEach(() => vi.unstubAllGlobals())

function inBrowser(permission: string, requestPermission = () => Promise.resolve(permission)) {
  vi.stubGlobal('isSecureContext', true)
  vi.stubGlobal('Notification', { permission, requestPermission })
  return useNotificationSettings()
}

it.each([
  ['granted', true],
  ['denied', false],
])('follows what the person answers in a browser: %s', async (permission, isOn) => {
  const settings = inBrowser(permission)
  // Even a granted permission isn't enough: nobody has switched the setting on yet.
  expect(settings.active).toBe(false)
  const asking = settings.setEnabled(true)
  // Set before the first await, so it can be seen without waiting.
  expect(settings.pending).toBe(true)
  await asking
  expect([settings.active, settings.enabled, settings.pending]).toEqual([isOn, isOn, false])
})

it('stays off when the browser does not even ask', async () => {
  const settings = inBrowser('default', () => Promise.reject(new Error('blocked')))
  await settings.setEnabled(true)
  expect([settings.enabled, settings.pending]).toEqual([false, false])
})

it('is on in the desktop window until somebody switches it off', async () => {
  vi.stubGlobal('api', { desktop: { notify() {} } })
  const settings = useNotificationSettings()
  expect(settings.active).toBe(true)
  await settings.setEnabled(false)
  expect(settings.active).toBe(false)
})
