/*
 * Checks each way of pressing Enter against both send settings.
 */
import { expect, it } from 'vitest'
import { sendsMessage } from './composer-keys'

/**
 * Enter is the default key; the changes are spread after it, so a row can name another key.
 */
const key = (changes: KeyboardEventInit = {}) => new KeyboardEvent('keydown', { key: 'Enter', ...changes })

// The two booleans are the expected answers for the "enter" and "mod-enter" settings. No row has
// both true, and with Shift, Alt or an unfinished word neither setting sends.
it.each<[string, KeyboardEventInit, enter: boolean, modEnter: boolean]>([
  ['Enter', {}, true, false],
  ['Ctrl+Enter', { ctrlKey: true }, false, true],
  ['Command+Enter', { metaKey: true }, false, true],
  ['Shift+Enter', { shiftKey: true }, false, false],
  ['Ctrl+Shift+Enter', { ctrlKey: true, shiftKey: true }, false, false],
  ['Alt+Enter', { altKey: true }, false, false],
  ['Enter in a word that is being composed', { isComposing: true }, false, false],
  ['another key', { key: 'a' }, false, false],
])('%s', (_, pressed, enter, modEnter) => {
  expect(sendsMessage(key(pressed), 'enter')).toBe(enter)
  expect(sendsMessage(key(pressed), 'mod-enter')).toBe(modEnter)
})
