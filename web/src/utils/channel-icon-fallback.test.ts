/*
 * Checks fixed labels, initials and empty results.
 */
import { expect, it } from 'vitest'
import { channelIconFallbackText } from './channel-icon-fallback'

it.each([
  [' Local ', 'LC'],
  ['CLI', 'CLI'],
  ['google-chat', 'GC'],
  ['my own channel', 'MO'],
  ['email', 'EM'],
  ['e2e', 'E2'],
  ['x', 'X'],
  ['café', 'CA'],
  ['dépêche', 'DP'],
  ['飞书', ''],
  ['  ', ''],
  ['constructor', 'CO'],
])('labels %j as %j', (channel, label) => {
  // Accented letters split words: "dépêche" becomes d, p and che, hence DP.
  expect(channelIconFallbackText(channel)).toBe(label)
})
