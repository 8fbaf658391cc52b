import katex from 'katex'
import 'katex/dist/katex.min.css'

const MAX_LENGTH = 4000
/** Some 8,000 elements. */
const MAX_HTML_LENGTH = 300_000
/** Refused patterns: they turn a few characters into any amount of output. */
const MULTIPLIERS = [
  // Macros that the formula defines, and the typesetter's internal ones.
  /\\(?:[gex]?def|let|futurelet|(?:re)?newcommand|providecommand)(?![a-z])|\\[a-z]*@/i,
  // Environments with as many columns as a number says, under a plain name or a disguised one.
  /\\begin\s*\{align(?:ed)?at\*?\}(?!\s*(?:\{\d\d?\}|\d))|\\begin(?![a-z]|\s*\{[a-z*]+\})/i,
]
const MAX_CELLS = 20_000
/** Laying out boxes in boxes takes far longer with each level. A fraction in a fraction adds about seven. */
const MAX_DEPTH = 120

const count = (source: string, mark: RegExp) => source.split(mark).length
const isTooMuch = (source: string) =>
  source.length > MAX_LENGTH ||
  MULTIPLIERS.some((pattern) => pattern.test(source)) ||
  count(source, /&/) * count(source, /\\\\|\\cr/) > MAX_CELLS

/** A formula as HTML; undefined if it can't be read, or is too much to draw. */
export function typesetMath(source: string, displayMode: boolean): string | undefined {
  if (isTooMuch(source)) return undefined
  const options = { displayMode, trust: false, strict: 'ignore', maxSize: 50 } as const
  // A lone dollar in a formula means money: try again with the dollars escaped.
  const html = typeset(source, options) ?? typeset(source.replace(/(?<!\\)\$/g, '\\$'), options)
  return html && html.length <= MAX_HTML_LENGTH && depthOf(html) <= MAX_DEPTH ? html : undefined
}

function depthOf(html: string): number {
  let depth = 0
  let deepest = 0
  for (const [, closes] of html.matchAll(/<(\/?)span/g)) {
    depth += closes ? -1 : 1
    deepest = Math.max(deepest, depth)
  }
  return deepest
}

function typeset(source: string, options: katex.KatexOptions): string | undefined {
  try {
    return katex.renderToString(source, options)
  } catch {
    return undefined
  }
}

const formulaAround = (node: Node) => (node instanceof Element ? node : node.parentElement)?.closest('.katex')

/** A formula is copied as its source, and as a whole: drawn, it is a line for each of its letters. */
document.addEventListener('copy', () => {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return
  const range = selection.getRangeAt(0)
  const [first, last] = [range.startContainer, range.endContainer].map(formulaAround)
  if (first) range.setStartBefore(first)
  if (last) range.setEndAfter(last)
  const root = range.commonAncestorContainer
  if (!(root instanceof Element)) return
  // Those of a copy just before, which the page hasn't drawn again yet, are their source already.
  const formulas = [...root.querySelectorAll<HTMLElement>('.katex:has(annotation)')]
    .filter((formula) => range.intersectsNode(formula))
    .map((formula) => ({ formula, drawn: [...formula.childNodes], height: formula.offsetHeight }))
  for (const { formula, height } of formulas) {
    // The text around it must not scroll.
    formula.style.minHeight = `${height}px`
    formula.replaceChildren(formula.querySelector('annotation')!.textContent)
  }
  requestAnimationFrame(() => {
    for (const { formula, drawn } of formulas) {
      formula.style.minHeight = ''
      formula.replaceChildren(...drawn)
    }
  })
})
