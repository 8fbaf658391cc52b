import type { MarkdownIt, StateBlock, StateInline } from 'markdown-it'

const DOLLAR = 36
const BACKSLASH = 92
/** An open formula holds back the text below it, so it can't stay open for long. */
const MAX_LINES = 200

/** Escaped brackets around anything else are brackets: `\[1\]`, `\[to-do\]`. */
const looksLikeTex = (text: string) =>
  /[\\^_=]/.test(text) || (/[a-z)] ?[-+*/<>] ?[\w(]/i.test(text) && !/[a-z]{2}/i.test(text))

/** Formulas between dollars, in \( \) and in \[ \]. */
export function useMath(md: MarkdownIt) {
  md.inline.ruler.before('escape', 'math_inline', mathInline)
  md.block.ruler.before('fence', 'math_block', mathBlock, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  })
}

function mathInline(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax } = state
  const first = src.charCodeAt(pos)
  if (first !== DOLLAR && first !== BACKSLASH) return false
  const [open, close] = delimiters(src, pos, posMax) ?? []
  if (!open || !close) return false

  const start = pos + open.length
  let end = src.indexOf(close, start)
  if (end >= posMax) end = -1
  const single = open === '$'
  if (single && end > 0 && !isSingleDollarMath(src, start, end)) return false
  // A lone dollar or an escaped bracket is far more often just that, so only "$$" counts while it is open.
  const arriving = end < 0 && state.env.arriving === true && open === '$$'
  if (end < 0 && !arriving) return false
  const content = arriving ? src.slice(start, posMax).replace(/\$$/, '') : src.slice(start, end)
  if (!content.trim() || (open === '\\[' && !looksLikeTex(content))) return false

  if (!silent) {
    const token = state.push('math_inline', 'math', 0)
    token.content = content
    token.markup = open
    token.meta = { close, loading: arriving }
  }
  state.pos = arriving ? posMax : end + close.length
  return true
}

function delimiters(src: string, pos: number, max: number): [string, string] | undefined {
  if (src.charCodeAt(pos) === BACKSLASH) {
    if (src[pos + 1] === '(') return ['\\(', '\\)']
    return src[pos + 1] === '[' ? ['\\[', '\\]'] : undefined
  }
  let end = pos
  while (end < max && src.charCodeAt(end) === DOLLAR) end++
  const run = src.slice(pos, end)
  return [run, run]
}

/** "$5 and $6" are two prices: a formula hugs its dollars, and no digit follows the closing one. */
const isSingleDollarMath = (src: string, start: number, end: number) =>
  !/\s/.test(src[start]!) && !/\s/.test(src[end - 1]!) && !/\d/.test(src[end + 1] ?? '')

/** A formula that has its lines to itself. */
function mathBlock(state: StateBlock, startLine: number, endLine: number, silent: boolean): boolean {
  if (state.sCount[startLine]! - state.blkIndent >= 4) return false
  const firstLine = lineText(state, startLine)
  const open = firstLine.slice(0, 2)
  if ((open !== '$$' && open !== '\\[') || firstLine.startsWith('$$$')) return false
  const close = open === '$$' ? '$$' : '\\]'

  const found = findEnd(state, startLine, endLine, open, close)
  if (!found) return false
  const { last, closed } = found
  const source = state.getLines(startLine, last + 1, state.blkIndent, false).trim()
  const content = source.slice(2, closed ? -2 : undefined).trim()
  if (closed && open === '\\[' && last === startLine && !looksLikeTex(content)) return false
  if (silent) return true

  const token = state.push('math_block', 'math', 0)
  token.content = content
  token.markup = open
  token.map = [startLine, last + 1]
  token.meta = { close, loading: !closed }
  state.line = last + 1
  return true
}

/** The formula's last line. It may be open only at the very end of an arriving text, where it can still be closed. */
function findEnd(state: StateBlock, startLine: number, endLine: number, open: string, close: string) {
  const opening = lineText(state, startLine).slice(2)
  // "$$ - fair" is a price; only what clearly starts a formula may go on after a blank line.
  const spansGaps = /^\s*(?:$|\\[a-z])/i.test(opening)
  for (let line = startLine; line < endLine; line++) {
    const text = line === startLine ? opening : lineText(state, line)
    if (line > startLine) {
      const isOutside = state.isEmpty(line) ? !spansGaps : state.sCount[line]! < state.blkIndent
      const opensAnother = text.startsWith('```') || (open !== close && text.startsWith(open))
      if (isOutside || opensAnother || line - startLine > MAX_LINES) return undefined
    }
    const closeAt = text.indexOf(close)
    if (closeAt >= 0) return closeAt === text.length - 2 ? { last: line, closed: true } : undefined
  }
  const isAtEnd = endLine === state.bMarks.length - 1
  return state.env.arriving === true && isAtEnd ? { last: endLine - 1, closed: false } : undefined
}

const lineText = (state: StateBlock, line: number) =>
  state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]).trimEnd()
