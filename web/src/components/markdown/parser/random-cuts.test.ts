/*
 * Builds random texts from lines that tend to interfere with each other, feeds each to a document
 * in growing pieces, and expects the same nodes as from a fresh document that gets the text at
 * once. The random numbers start from a fixed seed, so a failing round fails again in the next
 * run. The failing text itself is the message of the assertion.
 */
import { expect, it } from 'vitest'
import { withLiteralSingleDollars } from '@/utils/single-dollar-masking'
import { createParser } from './create-parser'
import { createMarkdownDocument } from './markdown-document'

const parser = createParser(withLiteralSingleDollars)

/**
 * Repeats are weights: six of the sixteen entries leave a line as it is.
 */
const PREFIXES = [
  '',
  '',
  '',
  '',
  '',
  '',
  '- ',
  '- ',
  '2. ',
  '> ',
  '  ',
  '   ',
  '    ',
  '- - ',
  '> - ',
  '- [x] ',
]
// prettier-ignore
const LINES = [
  '', '', '', '', '', '', '', 'Plain words', '**bold', 'ends** here', '`code', '# Head', '---', '===',
  '$$', '$$', '$$ - fair', '$$$ - costly', '$$x^2$$', '$$x$$ and more', 'y $$', '$$\\begin{aligned}', 'costs $5',
  '\\[', '\\]', '\\[WIP] title', '\\[a_1\\]', '```', '```ts', '~~~', '| a | b |', '|---|---|', 'a | b', '-|-',
  '[ref] and [^note][^1]', '[ref]: https://example.com/a', '[ref]: /b junk', '"title"', '[ref]:', '[^note]: Note',
  '[a](https://example.com)', 'www.example.com/x', '<div>', '</div>', '<!--', '-->', '<details>', '</details>',
  '<summary>More</summary>', '<pre>', '</pre>', '中文**「重」**要',
  '<table>', '<table><tr><td>', '</td><td>', '</table>',
]

function createRandom(seed: number) {
  let state = seed
  return (below: number) => {
    // `>>> 0` brings the sum into the range from 0 to 2 ** 32 - 1, so the quotient stays below 1
    // and the result below `below`. With seed 1 the first call, `random(14)`, gives 3, and the
    // first text has five lines.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

it('ends a text as if it had come at once, wherever it is cut', { timeout: 600_000 }, () => {
  const random = createRandom(1)
  const pick = (texts: string[]) => texts[random(texts.length)]!
  for (let round = 0; round < Number(process.env.TAVRO_RANDOM_TEXTS ?? 1000); round++) {
    const lines = Array.from({ length: 2 + random(14) }, () => pick(LINES))
    // An empty line mostly stays blank, and gets a prefix about once in eight times.
    const text = lines.map((line) => (line || random(8) === 0 ? pick(PREFIXES) + line : '')).join('\n')
    const streamed = createMarkdownDocument(parser)
    const longestPiece = [1, 4, 30][random(3)]!
    // The steps may jump past the end of the text, so the whole text is only sure to arrive with
    // the update in the assertion below.
    for (let end = 0; end <= text.length; end += 1 + random(longestPiece)) {
      // Now and then a reply seems to be over, and goes on.
      streamed.update(text.slice(0, end), random(200) === 0)
    }
    expect(streamed.update(text), JSON.stringify(text)).toEqual(createMarkdownDocument(parser).update(text))
  }
})
