import MarkdownIt, { type MarkdownIt as Parser } from 'markdown-it'
import { useBareAddresses } from './address-rules'
import { useDetails } from './details-rules'
import { useFootnotes } from './footnote-rules'
import { useHtmlTables } from './html-table-rules'
import { useMath } from './math-rules'
import { useParseLimits } from './parse-limits'
import { useUnfinishedMarkup } from './unfinished'

export type { MarkdownIt as Parser } from 'markdown-it'
/** Adds rules to a new parser and hands it back. */
export type CustomizeParser = (parser: Parser) => Parser

const CJK = /[\u2e80-\u2fdf\u3000-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7a3\uf900-\ufaff\uff00-\uffef]/

export function createParser(customize?: CustomizeParser): Parser {
  const parser = new MarkdownIt({ html: true, linkify: true })
  useMath(parser)
  useFootnotes(parser)
  useUnfinishedMarkup(parser)
  useBareAddresses(parser)
  useDetails(parser)
  useHtmlTables(parser)
  useParseLimits(parser)
  parser.inline.State = withCjkEmphasis(parser.inline.State)
  return customize?.(parser) ?? parser
}

/**
 * Emphasis may open and close next to punctuation only if a blank stands on the other side. Chinese and Japanese
 * write no blanks, nor does Korean before a particle, and `**「重要」**です` would keep its stars.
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
