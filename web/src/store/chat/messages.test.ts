/*
 * Checks that failure texts follow the language stored at the moment of each call, and that
 * command errors without a text of their own share a general one. Both catalogs load first, since
 * the message functions return their text at once and cannot wait for a load.
 */
import { beforeAll, beforeEach, expect, it } from 'vitest'
import { LANGUAGE_STORAGE_KEY, loadLocaleMessages } from '@/i18n/catalogs'
import { commandErrorMessage, resolveCommandErrorMessage, sendFailedMessage } from './messages'

beforeAll(async () => {
  await Promise.all([loadLocaleMessages('en'), loadLocaleMessages('ja')])
})
beforeEach(() => localStorage.clear())

it('speaks the language of the moment', () => {
  expect(sendFailedMessage()).toBe('Message failed to send')
  localStorage.setItem(LANGUAGE_STORAGE_KEY, 'ja')
  expect(sendFailedMessage()).toMatch(/[ぁ-ん]/)
  // A stored language without a catalog falls back to English.
  localStorage.setItem(LANGUAGE_STORAGE_KEY, 'xx')
  expect(sendFailedMessage()).toBe('Message failed to send')
})

it('has a general text for command errors without one of their own', () => {
  expect(commandErrorMessage('slash.skill_not_found')).toBe(
    'No skill has this name. Check the name and try again.',
  )
  expect(commandErrorMessage('slash.never_heard_of')).toBe('Slash command failed.')
  // The lookup echoes its key. Without a code the `errors.` lookup is skipped, so the general key
  // comes back.
  expect(resolveCommandErrorMessage({}, (key) => key)).toBe('chat.slash.errorMessages.generic')
})
