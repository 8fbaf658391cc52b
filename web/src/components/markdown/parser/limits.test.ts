/*
 * Checks the limits on what the parser will have drawn, from both sides. Heavy texts must come out
 * small, or as a single node of the type "source", while texts that are merely long must keep
 * their formatting. Formulas are put to the typesetter directly, without a document around them.
 * The parser is shared by the tests, but `parse` makes a new document for each text, so nothing
 * settled carries over.
 */
import { describe, expect, it } from 'vitest'
import { typesetMath } from '@/lib/typeset-math'
import { createParser } from './create-parser'
import { HEAVY_TEXTS } from './heavy-texts.fixtures'
import { createMarkdownDocument } from './markdown-document'
import type { MarkdownNode } from './nodes'

const parser = createParser()
const parse = (text: string) => createMarkdownDocument(parser).update(text)

/**
 * Counts nodes and levels. Table cells aren't nodes in `children`, so they are counted separately:
 * a row with two cells of one text each gives 1 + 2 + 2 = 5 nodes at a depth of 2.
 */
function measure(nodes: readonly MarkdownNode[]): { count: number; depth: number } {
  const total = { count: nodes.length, depth: 0 }
  for (const node of nodes) {
    const cells = node.type === 'table_row' ? node.cells : []
    const inside = measure('children' in node ? node.children : cells.flatMap((cell) => cell.children))
    total.count += inside.count + cells.length
    total.depth = Math.max(total.depth, inside.depth + 1)
  }
  return total
}

describe('a text that asks for too much', { timeout: 60_000 }, () => {
  // The HTML parser of the test environment is not the browser's: those texts are left to the end-to-end test.
  const texts = Object.entries(HEAVY_TEXTS).filter(([name]) => !name.includes('HTML'))

  it.each(texts)('stays small and whole, at once and in pieces: %s', (_name, heavy) => {
    // The paragraphs around the heavy text show whether it swallows its neighbours.
    const text = `Before.\n\n${heavy}\n\nAfter.`
    const nodes = parse(text)
    const { count, depth } = measure(nodes)
    expect(count).toBeLessThan(50_000)
    expect(depth).toBeLessThan(100)
    const shown = JSON.stringify(nodes)
    expect(shown.length).toBeLessThan(20_000_000)
    expect([shown.includes('Before.'), shown.includes('After.')]).toEqual([true, true])

    const streamed = createMarkdownDocument(parser)
    // The cuts fall at arbitrary places, possibly within a mark. A text shorter than a cut is
    // passed whole, but still as unfinished.
    for (const end of [5_003, 60_001]) streamed.update(text.slice(0, end), false)
    // Compared outside of `expect`, so that a failure reports a boolean and not two huge strings.
    expect(JSON.stringify(streamed.update(text)) === shown).toBe(true)
  })

  // The number of tags says little: 30 cells of 1000 columns claim 30,000 places. A rowspan of 0
  // reaches to the end of the row group, so row n of the second table holds n cells, about 500,000
  // in all.
  it.each([
    ['wide cells', `<tr>${'<td colspan="1000">a</td>'.repeat(30)}</tr>`, 'source'],
    ['cells that reach down', '<tr><td rowspan="0">a</td></tr>'.repeat(1000), 'source'],
    ['ordinary spans', '<tr><td rowspan="2">a</td><td colspan="3">b</td></tr>'.repeat(100), 'html_block'],
  ])('weighs an HTML table by its grid: %s', (_name, rows, type) => {
    expect(parse(`<table><tbody>${rows}</tbody></table>`)).toMatchObject([{ type }])
  })

  // Length alone isn't the trouble here: these have 16,000 to 40,000 characters in a line, while
  // the paragraph of nearly 60,000 below must be drawn.
  it.each([
    ['Thai without blanks', 'กา'.repeat(20_000)],
    ['a script that changes at each letter', 'a中'.repeat(8000)],
    ['a line of tabs', `\`\`\`\n${'\ta'.repeat(20_000)}\n\`\`\``],
  ])('shows as source what is slow to set in lines: %s', (_name, text) => {
    expect(parse(text)).toMatchObject([{ type: 'source' }])
  })

  it('shows only the heavy block as source', () => {
    const list = '- a\n'.repeat(10_000)
    expect(parse(`**Before**\n\n${list}\n**After**`)).toMatchObject([
      { type: 'paragraph' },
      { type: 'source', content: list.trim() },
      { type: 'paragraph' },
    ])
  })
})

it.each([
  ['a list of 2,000 items', '- An item with **bold** words\n'.repeat(2000)],
  [
    'a table of 1,000 rows',
    `${'|Head'.repeat(10)}|\n${'|-'.repeat(10)}|\n${`${'|cell'.repeat(10)}|\n`.repeat(1000)}`,
  ],
  ['a paragraph of 60,000 characters', 'Words and more words. '.repeat(2700)],
  ['Chinese full of English names', '用React的useState管理状态，再用Vite构建页面。\n\n'.repeat(5000)],
  [
    'a long document',
    '## Head\n\nSome `code`, a [link](/a) and the sentence that they stand in, going on for a while, as sentences in a document do. And one more after it, with **bold** words.\n\n'.repeat(
      3000,
    ),
  ],
])('draws what is merely long: %s', (_name, text) => {
  // Searches the whole tree, so a nested block shown as source fails as well.
  expect(JSON.stringify(parse(text)).includes('"source"')).toBe(false)
})

// Macros and huge column counts let a short formula grow large. The pairs mark the border: `\deg`
// begins like `\def` but is harmless, and 12 nested fractions pass where 30 nested boxes don't.
it.each([
  ['\\def\\a{x}\\a', false],
  ['\\newcommand{\\a}{x}\\a', false],
  ['\\begin{alignedat}{5000}a&b\\end{alignedat}', false],
  ['\\begin{alignedat}{2}a&b\\end{alignedat}', true],
  ['\\left(\\deg x\\right)', true],
  [`${'\\frac{1}{'.repeat(12)}x${'}'.repeat(12)}`, true],
  [`${'\\boxed{'.repeat(30)}x${'}'.repeat(30)}`, false],
])('typesets only formulas that cannot multiply: %s', (source, isTypeset) => {
  expect(typesetMath(source, true) !== undefined).toBe(isTypeset)
})

// The tags are never closed, so each ruby stands inside the one before it.
it.each([
  [2, 'html_block'],
  [12, 'source'],
])('makes of %i rubies in each other a node of the type %s', (depth, type) => {
  expect(parse(`<div>${'<ruby>a<rt>'.repeat(depth)}b`)[0]?.type).toBe(type)
})
