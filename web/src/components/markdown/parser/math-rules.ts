import type { MarkdownIt, StateBlock, StateInline } from 'markdown-it'

const DOLLAR = 36
const BACKSLASH = 92
/** Escaped brackets around anything else are brackets. */
const TEX = /[\\^_=]/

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
  // A lone dollar or an escaped bracket is far more often just that.
  const arriving = end < 0 && state.env.arriving === true && open === '$$'
  if (end < 0 && !arriving) return false
  const content = arriving ? src.slice(start, posMax).replace(/\$$/, '') : src.slice(start, end)
  if (!content.trim() || (open === '\\[' && !TEX.test(content))) return false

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
  if (open !== '$$' && open !== '\\[') return false
  const close = open === '$$' ? '$$' : '\\]'

  let line = startLine
  let text = firstLine.slice(2)
  let closed = text.endsWith(close) && text.indexOf(close) === text.length - 2
  if (!closed && text.includes(close)) return false
  if (closed && open === '\\[' && !TEX.test(text.slice(0, -2))) return false
  while (!closed && ++line < endLine) {
    if (state.isEmpty(line) || state.sCount[line]! < state.blkIndent) break
    text = lineText(state, line)
    closed = text.endsWith(close)
  }
  if (!closed && state.env.arriving !== true) return false
  if (silent) return true

  const token = state.push('math_block', 'math', 0)
  const last = Math.min(line, endLine - 1)
  const source = state.getLines(startLine, last + 1, state.blkIndent, false).trim()
  token.content = source.slice(2, closed ? -2 : undefined).trim()
  token.markup = open
  token.map = [startLine, last + 1]
  token.meta = { close, loading: !closed }
  state.line = last + 1
  return true
}

const lineText = (state: StateBlock, line: number) =>
  state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]).trimEnd()
