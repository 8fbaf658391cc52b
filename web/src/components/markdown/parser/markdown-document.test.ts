import { describe, expect, it } from 'vitest'
import { createParser } from './create-parser'
import { createMarkdownDocument } from './markdown-document'
import type { MarkdownNode } from './nodes'

const parser = createParser()
const parse = (text: string) => createMarkdownDocument(parser).update(text)

const childrenOf = (node: MarkdownNode | undefined) => (node as { children: MarkdownNode[] }).children

/** What a reader sees of nodes, without blanks. */
function read(nodes: readonly MarkdownNode[]): string {
  const parts = nodes.map((node) => {
    if (node.type === 'table_row') return node.cells.map(({ children }) => read(children)).join('')
    if ('children' in node) return read(node.children)
    if ('code' in node) return node.code
    if ('content' in node) return node.content
    return 'id' in node ? node.id : ''
  })
  return parts.join('').replace(/\s+/g, '')
}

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
      expect(now.slice(0, before.length), since).toBe(before)
      before = now
    }
  })

  it('keeps finished blocks, list items and table rows as they are', () => {
    const document = createMarkdownDocument(parser)
    const early = document.update('First.\n\n- one\n- two\n- thr', false)
    const late = document.update('First.\n\n- one\n- two\n- three\n- four', false)
    expect(late[0]).toBe(early[0])
    const items = childrenOf(early[1])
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
    expect(last('$$\nx + ')).toMatchObject({ type: 'math_block', content: 'x +', loading: true })
  })

  it('completes earlier words when their definition comes', () => {
    const document = createMarkdownDocument(parser)
    const text = 'See [the log].\n\nMore.\n\nMore.\n\n'
    expect(document.update(text, false)[0]).toMatchObject({ children: [{ type: 'text' }] })
    const [first, second] = document.update(`${text}[the log]: https://example.com\n\n`, false)
    expect(first).toMatchObject({ children: [{}, { type: 'link', href: 'https://example.com' }, {}] })
    expect(second).toMatchObject({ type: 'paragraph' })
  })

  it('starts over when the text is another one', () => {
    const document = createMarkdownDocument(parser)
    document.update('One.\n\nTwo.\n\nThree.')
    expect(document.update('# New')).toEqual(parse('# New'))
  })
})

describe('emphasis', () => {
  it.each([
    ['**「重要」**です', '「重要」'],
    ['请看**「重要」**的', '「重要」'],
    ['参见**注意：**文件', '注意：'],
  ])('closes beside Chinese and Japanese marks: %s', (text, strong) => {
    const found = childrenOf(parse(text)[0]).find(({ type }) => type === 'strong')
    expect(found && read([found])).toBe(strong)
  })
})

describe('formulas', () => {
  it.each([
    ['$x^2$', 'x^2'],
    ['\\(x^2\\)', 'x^2'],
    ['\\[x^2\\] here', 'x^2'],
    ['$5 and $6', undefined],
    ['\\[a link\\]', undefined],
  ])('%s', (text, formula) => {
    const found = childrenOf(parse(text)[0]).find(({ type }) => type === 'math_inline')
    expect(found && 'content' in found ? found.content : undefined).toBe(formula)
  })
})

describe('foreign text', () => {
  it('stays readable below a limit of nested quotes', () => {
    expect(read(parse(`${'>'.repeat(10_000)} deep`))).toMatch(/^>+deep$/)
    expect(read(parse(`${'- '.repeat(500)}deep`))).toContain('deep')
  })

  it('keeps a table of a thousand columns and an unclosed fence', () => {
    const row = (cell: string) => `|${`${cell}|`.repeat(1000)}\n`
    expect(parse(row('a') + row('-') + row('b'))).toMatchObject([{ type: 'table', children: [{}, {}] }])
    expect(parse('```\nnever closed')).toMatchObject([{ code: 'never closed' }])
  })

  it('leaves nothing of comments, and hides nothing behind a disclosure that is cut in pieces', () => {
    const nodes = parse('<!-- note -->\n\n<details><summary>More</summary>\n\n**text**\n\n</details>')
    expect(nodes.map(({ type }) => type)).toEqual(['html_block', 'paragraph'])
    expect(JSON.stringify(nodes)).not.toContain('details')
  })

  it('shows unknown tags as text, and lets none do anything', () => {
    expect(read(parse('Map<string> <script>alert(1)</script>'))).toBe('Map<string><script>alert(1)</script>')
    const html = `<div onclick="x()" style="position:fixed"><script>x()</script><object data="/"></object>
      <a href="/data/a.txt" target="_top">file</a><img src="a.png" onerror="x()"></div>`
    const [block] = parse(html)
    expect(JSON.stringify(block)).not.toMatch(/onclick|onerror|style|script|object|_top/)
    expect(JSON.stringify(block)).toMatch(
      /"type":"link","href":"\/data\/a.txt".*"type":"image","src":"a.png"/,
    )
  })
})
