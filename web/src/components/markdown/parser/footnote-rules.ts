import type { MarkdownIt, StateBlock, StateInline } from 'markdown-it'

/** `[^id]` in the text and `[^id]: …` where it is explained. */
export function useFootnotes(md: MarkdownIt) {
  md.inline.ruler.before('link', 'footnote_reference', footnoteReference)
  md.block.ruler.before('reference', 'footnote', footnote, { alt: ['paragraph', 'reference'] })
}

function footnoteReference(state: StateInline, silent: boolean): boolean {
  if (!state.src.startsWith('[^', state.pos)) return false
  const [raw, id] = /^\[\^([^\]\s]+)\]/.exec(state.src.slice(state.pos, state.posMax)) ?? []
  // A number is a footnote even before its text arrives, but `[^a-z]` may be a quoted pattern.
  if (!raw || !id || !(/^\d+$/.test(id) || footnotesOf(state.env)[id])) return false
  if (!silent) {
    const token = state.push('footnote_reference', '', 0)
    token.content = id
    token.markup = raw
  }
  state.pos += raw.length
  return true
}

function footnote(state: StateBlock, startLine: number, endLine: number, silent: boolean): boolean {
  if (state.sCount[startLine]! - state.blkIndent >= 4) return false
  const start = state.bMarks[startLine]! + state.tShift[startLine]!
  const [label, id] = /^\[\^([^\]\s]+)\]:[ \t]*/.exec(state.src.slice(start, state.eMarks[startLine])) ?? []
  if (!label || !id) return false
  if (silent) return true

  const open = state.push('footnote_open', '', 1)
  open.meta = { id }

  // The note's own text starts behind its label, and its further lines four columns in.
  const { bMarks, tShift, sCount } = state
  const [mark, shift, count] = [bMarks[startLine]!, tShift[startLine]!, sCount[startLine]!]
  const { blkIndent, parentType } = state
  bMarks[startLine] = start + label.length
  tShift[startLine] = 0
  sCount[startLine] = blkIndent + 4
  state.blkIndent += 4
  state.parentType = 'footnote'
  state.md.block.tokenize(state, startLine, endLine)
  state.line = Math.max(state.line, startLine + 1)
  open.map = [startLine, state.line]
  Object.assign(state, { blkIndent, parentType })
  bMarks[startLine] = mark
  tShift[startLine] = shift
  sCount[startLine] = count

  state.push('footnote_close', '', -1)
  return true
}

/** The footnotes explained so far, kept in the environment that the parser hands from rule to rule. */
const footnotesOf = (env: Record<string, unknown>) =>
  (env.footnotes ??= Object.create(null)) as Record<string, true>
