/*
 * Tests documents that grow piece by piece, and then the Markdown and HTML they understand. The
 * streaming tests feed prefixes of a text to one document with `false` for unfinished, and compare
 * the nodes with those of a single complete parse or of an earlier step. The tests of syntax use
 * `parse`, which takes a new document and a finished text. Where the structure doesn't matter,
 * `read` reduces nodes to their visible text.
 */
import { describe, expect, it } from 'vitest'
import { createParser } from './create-parser'
import { createMarkdownDocument } from './markdown-document'
import type { MarkdownNode } from './nodes'

const parser = createParser()
const parse = (text: string) => createMarkdownDocument(parser).update(text)

/**
 * The cast checks nothing: for a node without children the result is undefined, and the test fails
 * where it is used.
 */
const childrenOf = (node: MarkdownNode | undefined) => (node as { children: MarkdownNode[] }).children

/** What a reader sees of nodes, without blanks. */
function read(nodes: readonly MarkdownNode[]): string {
  // Rows come first because their content is in `cells`, not in `children`. What has none of these
  // fields, such as an image or a hard break, reads as nothing.
  const parts = nodes.map((node) => {
    if (node.type === 'table_row') return node.cells.map(({ children }) => read(children)).join('')
    if ('children' in node) return read(node.children)
    if ('code' in node) return node.code
    if ('content' in node) return node.content
    return 'id' in node ? node.id : ''
  })
  return parts.join('').replace(/\s+/g, '')
}

/**
 * Puts constructs next to each other that are easily misread while incomplete: a lone dollar after
 * a formula, pipes inside a fence, a list within a list. The dashes right under the line with the
 * prices make a heading of it after the fact.
 */
const REPLY = `Each line asked **on its own**, in \`total.ts\`[^1]. The *rest* is ~~slow~~ fast:

| Cart size | After |
| --- | --: |
| 1 to 3 | **120** ms |
| more | 160 ms |

## What I found

1. **Retries** hide slow answers
   - see [the issue](https://example.com/42) for numbers
   - and \`retry.ts\`

     with a second paragraph

2. The key lacks the currency
- [x] done
- [ ] to do

> 「重要」**「確認」**です
> 2 * 3 = 6, a_b_c

It took $$n \\cdot p$$ and costs $5.
---

$$
\\sum_{i=1}^n p_i
$$

\`\`\`ts
// | not | a table
const a = 1 # 2

const b = 2
\`\`\`
Here is ![a chart](/data/chart.png) of it.

[^1]: After 200 ms.
`

describe('a text that arrives in pieces', () => {
  it('ends as if it had come at once', () => {
    // Steps of 1 stop at every character; the larger ones also skip over states, so that a mark
    // may arrive whole or split. The loop ends before the full text, which is passed once, as
    // complete.
    for (const size of [1, 3, 7, 40]) {
      const document = createMarkdownDocument(parser)
      for (let end = size; end < REPLY.length; end += size) document.update(REPLY.slice(0, end), false)
      expect(document.update(REPLY, true)).toEqual(parse(REPLY))
    }
  })

  it('never takes back what it has shown', () => {
    const document = createMarkdownDocument(parser)
    let before = ''
    for (let end = 1; end <= REPLY.length; end++) {
      const now = read(document.update(REPLY.slice(0, end), false))
      const since = `after ${JSON.stringify(REPLY.slice(Math.max(0, end - 20), end))}`
      // The earlier reading must be a prefix of the new one. Had "**" been shown as text before
      // its word became bold, the marks would vanish here and the test would fail.
      expect(now.slice(0, before.length), since).toBe(before)
      before = now
    }
  })

  it('keeps finished blocks, list items and table rows as they are', () => {
    const document = createMarkdownDocument(parser)
    const early = document.update('First.\n\n- one\n- two\n- thr', false)
    const late = document.update('First.\n\n- one\n- two\n- three\n- four', false)
    // `toBe` compares identity, not content. The blank line above the list has settled the
    // paragraph in the first update already.
    expect(late[0]).toBe(early[0])
    const items = childrenOf(early[1])
    // "thr" became "three" and is a new object, and "four" had no predecessor. The first two items
    // are reused although their list is still open.
    expect(childrenOf(late[1]).map((item, index) => item === items[index])).toEqual([
      true,
      true,
      false,
      false,
    ])
  })

  it('marks code, links and formulas that are cut short', () => {
    const last = (text: string) => createMarkdownDocument(parser).update(text, false).at(-1)
    expect(last('```ts\nconst a')).toMatchObject({ type: 'code_block', code: 'const a', loading: true })
    expect(last('```ts\nconst a\n```\n')).toMatchObject({ loading: false })
    const link = { type: 'link', text: 'the docs', loading: true }
    expect(last('[the docs](https://exa')).toMatchObject({ children: [link] })
    expect(last('https://exa')).toMatchObject({ children: [{ type: 'link', loading: true }] })
    // The formula has no closing dollars, so it runs to the end of the text, and its content is
    // trimmed.
    expect(last('$$\nx + ')).toMatchObject({ type: 'math_block', content: 'x +', loading: true })
  })

  it('completes earlier words when their definition comes', () => {
    const document = createMarkdownDocument(parser)
    // The blank line above the third paragraph settles the first two, so the link has to change a
    // block that was already finished.
    const text = 'See [the log].\n\nMore.\n\nMore.\n\n'
    expect(document.update(text, false)[0]).toMatchObject({ children: [{ type: 'text' }] })
    // The blank line after the definition is needed: until it comes, the address might be cut
    // short, and `define` leaves the definition for later.
    const [first, second] = document.update(`${text}[the log]: https://example.com\n\n`, false)
    expect(first).toMatchObject({ children: [{}, { type: 'link', href: 'https://example.com' }, {}] })
    expect(second).toMatchObject({ type: 'paragraph' })
  })

  it('shows a table under a line of text from its first cell on', () => {
    // No line of dashes has arrived yet, so the pipes alone must make the table.
    const nodes = createMarkdownDocument(parser).update('Sizes:\n| Cart | Aft', false)
    expect(nodes.map(({ type }) => type)).toEqual(['paragraph', 'table'])
  })

  it('starts over when the text is another one', () => {
    const document = createMarkdownDocument(parser)
    document.update('One.\n\nTwo.\n\nThree.')
    // The old text isn't a prefix of the new one, which makes `update` drop the settled blocks and
    // the definitions.
    expect(document.update('# New')).toEqual(parse('# New'))
  })
})

describe('emphasis', () => {
  // By the rules of CommonMark, "**" can't close between a punctuation mark and a letter. Chinese,
  // Japanese and Korean put no blank there, so these would stay text.
  it.each([
    ['**「重要」**です', '「重要」'],
    ['请看**「重要」**的', '「重要」'],
    ['参见**注意：**文件', '注意：'],
    ['**강조(중요)**입니다', '강조(중요)'],
    ['**100%**를', '100%'],
  ])('closes beside Chinese and Japanese marks: %s', (text, strong) => {
    const found = childrenOf(parse(text)[0]).find(({ type }) => type === 'strong')
    expect(found && read([found])).toBe(strong)
  })
})

describe('formulas', () => {
  // In "$5 and $6" a blank stands before the second dollar, which rules a formula out. Between
  // escaped brackets, "a + b < c" counts as one because a sign stands between single letters,
  // while "to-do" has two letters in a row.
  it.each([
    ['$x^2$', 'x^2'],
    ['\\(x^2\\)', 'x^2'],
    ['\\[x^2\\] here', 'x^2'],
    ['$5 and $6', undefined],
    ['\\[a link\\]', undefined],
    ['so \\[ a + b < c \\]', ' a + b < c '],
    ['\\[1-3\\] and \\[to-do\\]', undefined],
  ])('%s', (text, formula) => {
    const found = childrenOf(parse(text)[0]).find(({ type }) => type === 'math_inline')
    expect(found && 'content' in found ? found.content : undefined).toBe(formula)
  })
})

it('reads a formula across a blank line, but not a list of prices', () => {
  // Nothing follows the opening dollars on their line, which is what allows the formula to go on
  // after a blank line.
  const rows = '\\begin{aligned}\na &= 1 \\\\\n\nb &= 2\n\\end{aligned}'
  expect(parse(`$$\n${rows}\n$$`)).toMatchObject([{ type: 'math_block', content: rows }])
  // Three dollars never open a block, and " - fair" doesn't clearly start a formula, so the search
  // for an end gives up at the blank line.
  expect(read(parse('$$$ - costly\n\n$$ - fair\n\nAt most $$'))).toBe('$$$-costly$$-fairAtmost$$')
})

// Closing punctuation stays outside of the address, also the full-width stop, but a bracket that
// is opened within it belongs to it. A file name such as "notes.md" is no address, though it looks
// like a domain.
it.each([
  ['see www.example.com/a_b.', 'http://www.example.com/a_b'],
  ['(www.example.com/a(b))', 'http://www.example.com/a(b)'],
  ['见：www.example.com。', 'http://www.example.com'],
  ['(see https://example.com/ok.)', 'https://example.com/ok'],
  ['~~https://example.com~~', 'https://example.com'],
  ['notes.md and www.', undefined],
])('finds the address in %s', (text, href) => {
  expect(/"href":"(.*?)"/.exec(JSON.stringify(parse(text)))?.[1]).toBe(href)
})

it('shows a bare address readably, but in one piece', () => {
  // "%20" stays encoded, as a blank would break the address in two; the encoded "ö" is decoded.
  expect(read(parse('https://example.com/a%20b/K%C3%B6ln'))).toBe('https://example.com/a%20b/Köln')
})

it('keeps the unindented second line of a footnote in it', () => {
  // The second note goes on after a blank line because "again" is indented by four blanks. "After"
  // isn't, so it is a block of its own.
  const notes = parse('[^1]: One\nand more\n[^2]: Two\n\n    again\n\nAfter')
  expect(notes.map((node) => read([node]))).toEqual(['Oneandmore', 'Twoagain', 'After'])
})

describe('foreign text', () => {
  it('stays readable below a limit of nested quotes', () => {
    // At least one ">" has to be left over as text, which shows that nesting stopped before the
    // 10,000th quote.
    expect(read(parse(`${'>'.repeat(10_000)} deep`))).toMatch(/^>+deep$/)
    expect(read(parse(`${'- '.repeat(500)}deep`))).toContain('deep')
  })

  it('keeps a table of a thousand columns and an unclosed fence', () => {
    const row = (cell: string) => `|${`${cell}|`.repeat(1000)}\n`
    // The two children are the head and one row; the line of dashes gives none.
    expect(parse(row('a') + row('-') + row('b'))).toMatchObject([{ type: 'table', children: [{}, {}] }])
    expect(parse('```\nnever closed')).toMatchObject([{ code: 'never closed' }])
  })

  it('leaves nothing of comments, and folds the Markdown of a disclosure away only if that is closed', () => {
    const opened = '<!-- note -->\n\n<details><summary>More</summary>\n\n**text**\n\n'
    const children = [{ tag: 'summary' }, { type: 'paragraph' }]
    const [closed, after] = parse(`${opened}</details>\n\nAfter`)
    expect(closed).toMatchObject({ tag: 'details', children })
    expect(closed).not.toHaveProperty('attributes.open')
    expect(after).toMatchObject({ type: 'paragraph' })
    // The array must match in length too, so the comment can't have left a node. An unclosed
    // disclosure gets `open`, which keeps its text in view.
    expect(parse(opened)).toMatchObject([{ tag: 'details', attributes: { open: '' }, children }])
  })

  it('puts the Markdown between the tags of an HTML table into its cells', () => {
    const first = '    <td>\n\n- one\n- two\n\n    </td>'
    // The end tag inside the fence is code. If it counted as a tag, the table would end in the
    // middle of this cell.
    const second = '    <td>\n\n```html\n</table>\n```\n\n    </td>'
    const [block, after] = parse(`<table><tbody>\n  <tr>\n${first}\n${second}\n  </tr>\n</table>\n\nAfter`)
    const cells = [{ children: [{ type: 'list' }] }, { children: [{ code: '</table>' }] }]
    // The levels are table, body, row and cells. As arrays must match in length, the blanks and
    // line breaks between the tags may not become nodes.
    expect(childrenOf(block)).toMatchObject([
      { tag: 'table', children: [{ children: [{ children: cells }] }] },
    ])
    expect(after).toMatchObject({ type: 'paragraph' })
    // A comment that is never closed must not hide the Markdown below it.
    expect(read(parse('<table><tr><td><!--\n\nShown'))).toBe('Shown')
  })

  it('draws none of the blanks that indent HTML', () => {
    const [block] = parse('<ul>\n  <li>\n    one\n    <b>two</b>\n  </li>\n</ul>\n<pre>a\n  b</pre>')
    // The line break and indent after "one" shrink to one blank, which still separates the words.
    // In `pre` they are kept as written.
    const item = { tag: 'li', children: [{ content: 'one ' }, { tag: 'b' }] }
    expect(childrenOf(block)).toMatchObject([{ children: [item] }, { children: [{ content: 'a\n  b' }] }])
  })

  it('shows unknown tags as text, and lets none do anything', () => {
    // The expected text has no blank before the script tag because `read` removes it.
    expect(read(parse('Map<string> <script>alert(1)</script>'))).toBe('Map<string><script>alert(1)</script>')
    const html = `<div onclick="x()" style="position:fixed"><script>x()</script><object data="/"></object>
      <a href="/data/a.txt" target="_top">file</a><img src="a.png" onerror="x()"></div>`
    const [block] = parse(html)
    expect(JSON.stringify(block)).not.toMatch(/onclick|onerror|style|script|object|_top/)
    // Relies on the order in which the nodes list their fields, since it matches the JSON text:
    // `type` comes right before `href` or `src`.
    expect(JSON.stringify(block)).toMatch(
      /"type":"link","href":"\/data\/a.txt".*"type":"image","src":"a.png"/,
    )
  })
})
