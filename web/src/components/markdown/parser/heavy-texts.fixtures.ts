/** Texts that ask for far more work than their length suggests, each of 100,000 characters at most. */
const fill = (unit: string, length = 99_000) => unit.repeat(Math.floor(length / unit.length))
/**
 * The blank line counts towards the length: `a` takes 3 characters, which makes 33,000 paragraphs.
 * A unit longer than the whole length would give an empty text.
 */
const inParagraphs = (paragraph: string) => fill(`${paragraph}\n\n`)

/**
 * Each `\b` stands for 30 `\a` of 300 characters, so 30 of them expand to 270,000 characters from
 * fewer than 500.
 */
const macros = `\\def\\a{${'x+'.repeat(150)}}\\def\\b{${'\\a'.repeat(30)}}${'\\b'.repeat(30)}`
/**
 * Each of the 250 body rows writes one cell under 250 columns, so 1,504 characters ask for 62,500
 * body cells.
 */
const wideTable = `${'|a'.repeat(250)}|\n${'|-'.repeat(250)}|\n${'a\n'.repeat(250)}`
/**
 * Every tag has an attribute of its own, because an HTML parser carries over at most three open
 * formatting elements that are alike.
 */
const boldTags = Array.from({ length: 300 }, (_, index) => `<b a${index}>`).join('')
/**
 * Since 40 and 41 share no factor, no edge is repeated: number 10 runs from n10 to n29.
 */
const edges = Array.from({ length: 150 }, (_, index) => `n${index % 40}-->n${(index * 7) % 41}`).join('\n')
/**
 * Squaring the index spreads the targets unevenly, starting with n3, n10, n31 and n66.
 */
const denseEdges = Array.from(
  { length: 390 },
  (_, index) => `n${index % 97}-->|x|n${(index ** 2 * 7 + 3) % 101}`,
)
const diagram = (code: string) => `\`\`\`mermaid\n${code}\n\`\`\``
/**
 * A depth of 2 gives `$$\boxed{\boxed{x}}$$`; the braces always balance.
 */
const nested = (command: string, depth: number) => `$$${`${command}{`.repeat(depth)}x${'}'.repeat(depth)}$$`

/**
 * `fill` stops at 99,000 to leave room for what an entry puts around it. An entry with a long
 * opening has to pass a smaller length: the long address takes 50,000 characters and its uses
 * 49,000.
 */
export const HEAVY_TEXTS: Record<string, string> = {
  'macros in a formula': `$$${macros}$$`,
  'columns by number': '$$\\begin{alignedat}{99999999}a&b\\end{alignedat}$$',
  'many formulas': inParagraphs('$$x^2$$ '.repeat(20)),
  'long formulas': inParagraphs(`$$${'x^2'.repeat(3000)}$$`),
  'boxes in boxes': inParagraphs(nested('\\boxed', 100)),
  'a few boxes in boxes': inParagraphs(nested('\\boxed', 12)),
  'open formulas': fill('\\[\n'),
  'deep emphasis': inParagraphs(`${'*'.repeat(3000)}a${'*'.repeat(3000)}`),
  'nested emphasis': inParagraphs(`${'*a '.repeat(1000)}b${' a*'.repeat(1000)}`),
  'open emphasis': fill('_a '),
  'a run of stars': `${fill('*')}a`,
  'open brackets': inParagraphs('['.repeat(5000)),
  'open link addresses': inParagraphs('[a](<b'.repeat(700)),
  'images in images': inParagraphs(`${'!['.repeat(900)}a${'](b)'.repeat(900)}`),
  'many links': inParagraphs('[a](/b)'.repeat(50)),
  'one long address, used often': `[a]: /${'x'.repeat(50_000)}\n\n${fill('[a][a] [a]\n\n', 49_000)}`,
  'bare addresses': inParagraphs('www.a.'.repeat(5000) + 'a@'.repeat(500)),
  'one paragraph with markup': fill('**a** `b` '),
  'one word': fill('a'),
  'changing scripts': fill('a中'),
  'changing directions': fill('aא'),
  'marks piled on one letter': `a${fill('\u0301\u0302')}`,
  'tiny paragraphs': inParagraphs('a'),
  'tiny list items': fill('- a\n'),
  'task lists': inParagraphs('- [ ] a\n* [x] b'),
  'deep quotes': inParagraphs(`${'>'.repeat(30)}a`),
  'one line of quote marks': `${fill('>')}a`,
  'quotes that look ahead': fill('> ```\na\n'),
  'a long table': `|a|b|\n|-|-|\n${fill('|a|b|\n')}`,
  'tables of missing cells': inParagraphs(wideTable),
  'tiny code blocks': fill('```\na\n```\n'),
  'code of many lines': `\`\`\`js\n${fill('a\n')}\`\`\``,
  'many diagrams': inParagraphs(`\`\`\`mermaid\ngraph TD\n${edges}\n\`\`\``),
  'a dense diagram': diagram(`graph TD\n${denseEdges.join('\n')}`),
  'a diagram of countless bits': diagram('packet-beta\n0-900000000: "a"'),
  'code that is hard to colour': inParagraphs(`\`\`\`cpp\n${'a<b<c::d('.repeat(200)}\n\`\`\``),
  'ruby in ruby': inParagraphs(`<div>${'<ruby>a<rt>'.repeat(28)}b`),
  'deep HTML': inParagraphs('<div>'.repeat(5000)),
  'HTML left open': inParagraphs(`<p>${boldTags}${'<p>x'.repeat(2000)}`),
  'tiny HTML blocks': inParagraphs('<p>a'),
  'tables left open': inParagraphs('<table><tr><td>\n\na'),
  'HTML cells with Markdown': `<table>\n\n${fill('<tr><td>\n\n*a*\n\n', 20_000)}</table>`,
  'open disclosures': inParagraphs('<details>'),
}
