import MarkdownIt, { type MarkdownIt as Parser, type StateBlock } from 'markdown-it'
import { useFootnotes } from './footnote-rules'
import { useMath } from './math-rules'
import { useUnfinishedMarkup } from './unfinished'

export type { MarkdownIt as Parser } from 'markdown-it'
/** Adds rules to a new parser and hands it back. */
export type CustomizeParser = (parser: Parser) => Parser

/** Deeper than anyone writes: below this, quotes in quotes are plain text. */
const MAX_DEPTH = 24
const CJK = /[\u2e80-\u2fdf\u3000-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\uff00-\uffef]/

export function createParser(customize?: CustomizeParser): Parser {
  const parser = new MarkdownIt({ html: true, linkify: true })
  useMath(parser)
  useFootnotes(parser)
  useUnfinishedMarkup(parser)
  parser.block.ruler.before('table', 'depth_limit', plainTextBelowLimit)
  parser.inline.State = withCjkEmphasis(parser.inline.State)
  return customize?.(parser) ?? parser
}

function plainTextBelowLimit(
  state: StateBlock,
  startLine: number,
  endLine: number,
  silent: boolean,
): boolean {
  if (state.level < MAX_DEPTH || silent) return false
  state.push('paragraph_open', 'p', 1).map = [startLine, endLine]
  const text = state.push('inline', '', 0)
  text.content = state.getLines(startLine, endLine, state.blkIndent, false).trim()
  text.map = [startLine, endLine]
  text.children = []
  state.push('paragraph_close', 'p', -1)
  state.line = endLine
  return true
}

/**
 * Emphasis may open and close next to punctuation only if a blank stands on the other side. Chinese and Japanese
 * write no blanks, and `**「重要」**です` would keep its stars.
 */
function withCjkEmphasis(State: Parser['inline']['State']): Parser['inline']['State'] {
  return class extends State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord)
      const before = this.src[start - 1] ?? ' '
      const after = this.src[start + found.length] ?? ' '
      if (canSplitWord) {
        found.can_open ||= CJK.test(before) && !/\s/.test(after)
        found.can_close ||= CJK.test(after) && !/\s/.test(before)
      }
      return found
    }
  }
}
