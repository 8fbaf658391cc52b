/*
 * Checks the masking of single dollars on plain strings first, then through whole parsers, where
 * the mask must be gone from text, links, formulas and code once parsing ends.
 */
import MarkdownIt from 'markdown-it'
import { expect, it } from 'vitest'
import { createParser } from '@/components/markdown/parser/create-parser'
import { createMarkdownDocument } from '@/components/markdown/parser/markdown-document'
import { maskSingleDollars, PH, withLiteralSingleDollars } from './single-dollar-masking'

/**
 * Swaps the invisible placeholder for a sign that can be read in the expected texts.
 */
const masked = (text: string) => maskSingleDollars(text).replaceAll(PH, '¤')

// In "\$$5" the escaped dollar has another behind it, so that pair is kept and only the second
// dollar is masked.
it.each([
  ['$5 or $6', '¤5 or ¤6'],
  ['$$x$$ and $$$', '$$x$$ and $$$'],
  ['`$HOME` $5', '`$HOME` ¤5'],
  ['``a ` $b`` $5', '``a ` $b`` ¤5'],
  ['`never closed $5', '`never closed ¤5'],
  ['``wrong length` $5', '``wrong length` ¤5'],
  ['\\`$5\\`', '\\`¤5\\`'],
  ['\\$5', '¤5'],
  ['\\$$5', '\\$¤5'],
  ['\\\\$5', '\\\\¤5'],
  ['ends with \\', 'ends with \\'],
])('masks %s', (text, expected) => {
  expect(masked(text)).toBe(expected)
})

it('keeps dollars wherever they stand', () => {
  const document = createMarkdownDocument(createParser(withLiteralSingleDollars))
  // A placeholder that is already in the text comes back as a dollar too. Inside a formula the
  // dollar returns with a backslash.
  const [paragraph] = document.update('\\$5, $6 and [a $7 link](/p?x=$1 "$2") cost $$a $ b$$ \ue000 `$8`')
  expect(paragraph).toMatchObject({
    children: [
      { content: '$5, $6 and ' },
      { type: 'link', href: '/p?x=$1', title: '$2', text: 'a $7 link' },
      { content: ' cost ' },
      { type: 'math_inline', content: 'a \\$ b' },
      { content: ' $ ' },
      { type: 'inline_code', code: '$8' },
    ],
  })
})

it('leaves code blocks alone, and installs itself once', () => {
  const parser = new MarkdownIt()
  expect(withLiteralSingleDollars(withLiteralSingleDollars(parser))).toBe(parser)
  // Two more rules than a plain parser has, one to mask and one to restore, although the plugin
  // ran twice.
  expect(parser.core.ruler.getRules('')).toHaveLength(new MarkdownIt().core.ruler.getRules('').length + 2)
  expect(parser.render('$1\n\n```\n$2\n```')).toBe('<p>$1</p>\n<pre><code>$2\n</code></pre>\n')
})
