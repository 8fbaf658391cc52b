/*
 * Checks that blanks and invisible characters go only from the ends of a pasted text, and that a
 * mail link yields its bare address.
 */
import { expect, it } from 'vitest'
import { pastedEmail, trimPasted } from './pasted-text'

it('takes away what nobody sees around a key, and nothing in it', () => {
  expect(trimPasted('\u200B sk-1\u200C2 3\uFEFF\n')).toBe('sk-1\u200C2 3')
})

it.each([
  'ruth@port.test',
  '\u200Bruth@port.test ',
  'mailto:ruth@port.test',
  'MAILTO:ruth@port.test?subject=Hi',
])('reads the address of %j', (pasted) => {
  expect(pastedEmail(pasted)).toBe('ruth@port.test')
})
