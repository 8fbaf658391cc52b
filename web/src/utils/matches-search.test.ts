/*
 * Checks that width, case and kind of space make no difference to a search.
 */
import { expect, it } from 'vitest'
import { matchesSearch } from './matches-search'

it.each([
  ['１月', '1月の予定'],
  ['ＭＣＰ', 'MCP servers'],
  ['ベルリン', 'ﾍﾞﾙﾘﾝ'],
  ['kieler woche', 'Kieler\u00A0Woche'],
])('finds "%s" in "%s"', (typed, text) => {
  expect(matchesSearch(typed, [undefined, text])).toBe(true)
})
