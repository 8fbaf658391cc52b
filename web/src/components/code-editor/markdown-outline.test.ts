import { expect, it } from 'vitest'
import { type Heading, outlineMarkdown } from './markdown-outline'

const draw = (headings: Heading[]): string =>
  headings
    .map(
      ({ name, line, lastLine, children }) =>
        `${name} ${line}-${lastLine}${children.length ? ` (${draw(children)})` : ''}`,
    )
    .join(', ')

it.each([
  ['# A|### B|text|## C|# D', 'A 1-4 (B 2-3, C 4-4), D 5-5'],
  ['#tag| # indented|####### seven|#  ', ''],
  ['## Closed ## |## C#', 'Closed 1-1, C# 2-2'],
  ['```|# code|~~~|# still code|  ````sh|# A', 'A 6-6'],
  ['# A|~~~|# hidden', 'A 1-3'],
])('outlines %s', (text, outline) => {
  expect(draw(outlineMarkdown(text.split('|')))).toBe(outline)
})
