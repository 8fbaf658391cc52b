/*
 * Checks trimming, upper case, the fallback, and that no emoji is cut in half.
 */
import { expect, it } from 'vitest'
import { avatarInitials } from './avatar-initials'

it.each([
  [' élan', 'ÉL'],
  ['😀 Joy', '😀'],
  ['A😀', 'A'],
  ['  ', 'T'],
  [undefined, 'T'],
])('shortens %j to %j', (label, initials) => {
  expect(avatarInitials(label, 'T')).toBe(initials)
})
