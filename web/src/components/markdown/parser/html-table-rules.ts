import type { MarkdownIt, StateBlock } from 'markdown-it'
import { blockLines } from './block-lines'

const TABLE_TAG = /^<\/?(?:table|caption|colgroup|t(?:head|body|foot|[rhd]))(?:[\s>]|$)/i
const FENCE = /^(?:```|~~~)/

/** A `<table>` with blank lines in it: what stands between its tags is Markdown, and belongs into the cell. */
export function useHtmlTables(md: MarkdownIt) {
  md.block.ruler.before('html_block', 'html_table', htmlTable)
}

function htmlTable(state: StateBlock, startLine: number, endLine: number): boolean {
  const { textOf, isInside, readLines } = blockLines(state, endLine)
  if (!/^<table(?:[\s>]|$)/i.test(textOf(startLine))) return false

  let line = startLine
  let openTables = 0

  /** Reads HTML up to the next blank line. */
  function readTags() {
    const first = line
    while (isInside(line) && !state.isEmpty(line)) line++
    const html = state.getLines(first, line, state.blkIndent, true)
    openTables += html.split(/<table/i).length - html.split(/<\/table/i).length
    state.push('table_tags', '', 0).content = html
  }

  /** Reads Markdown up to the next tag of a table, however far that is indented. */
  function readMarkdown() {
    const first = line
    for (let isCode = false; isInside(line) && (isCode || !TABLE_TAG.test(textOf(line))); line++) {
      if (FENCE.test(textOf(line))) isCode = !isCode
    }
    readLines(first, line)
  }

  const open = state.push('html_table_open', 'table', 1)
  readTags()
  while (isInside(line)) {
    if (openTables <= 0) break
    if (TABLE_TAG.test(textOf(line))) readTags()
    else readMarkdown()
  }
  state.push('html_table_close', 'table', -1)
  open.map = [startLine, line]
  state.line = line
  return true
}
