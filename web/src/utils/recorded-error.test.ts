/*
 * Puts the same recorded failures through the bot check and the workspace dependency, which must
 * word them alike.
 */
import { describe, expect, it } from 'vitest'
import { botCheckDetail } from './bot-check'
import { dependencyLastError } from './workspace-dependency'

const CATALOG: Record<string, string> = { 'errors.known': 'Known', 'errors.internal': 'General' }

// A translator may answer an unknown key with the key itself or with an empty text. Each case runs
// under both, so "newer" must fall back to the detail, or to the general text if that is blank.
describe.each([
  ['the key', (key: string) => CATALOG[key] ?? key],
  ['nothing', (key: string) => CATALOG[key] ?? ''],
])('where a missing text reads as %s', (_name, translate) => {
  it.each([
    ['known', 'disk full', 'Known'],
    ['newer', 'disk full', 'disk full'],
    ['newer', ' ', 'General'],
    [' ', 'disk full', 'disk full'],
    ['', '', ''],
  ])('tells the code "%s" with the detail "%s" as "%s"', (code, detail, text) => {
    expect(botCheckDetail({ metadata: { setup_error_code: code }, detail }, translate)).toBe(text)
    expect(dependencyLastError({ last_error_code: code, last_error: detail }, translate)).toBe(text)
  })
})
