/*
 * Checks the three ways a diff is read: as numbered rows, as the parts changed inside a line, and
 * as separate files. The diffs are built from short lists of lines. The row parser reads what it
 * can, while the split into files gives none as soon as one line doesn't fit.
 */
import { describe, expect, it } from 'vitest'
import { computeInlineRanges, parseUnifiedDiffRows, splitUnifiedDiffFiles } from './unified-diff'

/**
 * Ends the text with a line break, so the parsers also have to drop the empty piece that splitting
 * leaves behind.
 */
const lines = (...list: string[]) => `${list.join('\n')}\n`

it('numbers the rows of a diff from each hunk on', () => {
  // Inside a hunk, "--- gone" is a removed line with the text "-- gone", not a file header. The
  // empty last line counts as context and gets 18, since nothing was added after "+18".
  const diff = lines(
    '--- a/x.ts',
    '+++ b/x.ts',
    '@@ -3,3 +3,2 @@ function x()',
    ' same',
    '-old',
    '--- gone',
    '+new',
    '@@ -20 +18 @@',
    '-last',
    '\\ No newline at end of file',
    '',
  )
  expect(
    parseUnifiedDiffRows(diff).map(({ kind, lineNumber, text }) => `${kind} ${lineNumber} ${text}`),
  ).toEqual([
    'context 3 same',
    'remove 4 old',
    'remove 5 -- gone',
    'add 4 new',
    'remove 20 last',
    'context 18 ',
  ])
})

describe('what changed inside a line', () => {
  // Gives the marked part of each row, or an empty text for a row without a range.
  const marks = (...rows: string[]) => {
    const parsed = parseUnifiedDiffRows(lines('@@ -1 +1 @@', ...rows))
    return parsed.map(({ text }, row) => {
      const range = computeInlineRanges(parsed).get(row)
      return range ? text.slice(range.start, range.end) : ''
    })
  }
  it.each([
    ['one character', ['-const a', '+const b'], ['a', 'b']],
    ['repeated characters', ['-aa', '+aaa'], ['', 'a']],
    ['nothing', ['-same', '+same'], ['', '']],
    ['lines without a partner', ['-first 1', '-second', '-third', '+first 2'], ['1', 'second', 'third', '2']],
    ['an addition before a removal', ['+added', '-removed'], ['added', 'removed']],
    ['an empty line', [' same', '+'], ['', '']],
  ])('%s', (_what, rows, expected) => {
    expect(marks(...rows)).toEqual(expected)
  })
})

describe('the files of a diff', () => {
  const first = [
    '--- a/one.ts',
    '+++ b/one.ts',
    '@@ -1,2 +1,2 @@',
    ' same',
    '-old',
    '+new',
    '\\ No newline at end of file',
  ]
  const second = ['--- /dev/null', '+++ b/two.ts', '@@ -0,0 +1 @@', '+new']

  it('are told apart', () => {
    expect(splitUnifiedDiffFiles(lines(...first, ...second))).toEqual([
      { oldPath: 'one.ts', newPath: 'one.ts', diff: first.join('\n') },
      { oldPath: '', newPath: 'two.ts', diff: second.join('\n') },
    ])
  })

  // The short hunk stops after "-old" while its header still promises one more new line.
  it.each([
    ['a line in front', ['diff --git a/one.ts b/one.ts', ...first]],
    ['a line behind', [...first, 'and so on']],
    ['a hunk that is too short', first.slice(0, 5)],
    ['a hunk that is too long', [...second, '+more']],
    ['a broken header', ['--- a', '+++ b', '@@ -1 @@', '-x']],
  ])('are none with %s', (_what, diff) => {
    expect(splitUnifiedDiffFiles(lines(...diff))).toEqual([])
  })
})
