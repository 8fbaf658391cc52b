/*
 * Turns the lines from a `<details>` tag to its closing line into one token pair with the body's
 * own block tokens between them. The rule stands ahead of `html_block`, which would otherwise take
 * the opening lines as raw HTML.
 */
import type { MarkdownIt, StateBlock } from 'markdown-it'
import { blockLines } from './block-lines'

/** A `<details>` with a blank line after its summary: the Markdown up to its closing tag is what it folds away. */
export function useDetails(md: MarkdownIt) {
  md.block.ruler.before('html_block', 'details', details)
}

function details(state: StateBlock, startLine: number, endLine: number): boolean {
  const { textOf, isInside, readLines } = blockLines(state, endLine)
  if (!/^<details[\s>]/i.test(textOf(startLine))) return false

  // The opening HTML runs to the first blank line. A closing tag before that leaves no Markdown to
  // read, so the block is declined.
  let bodyStart = startLine
  for (; isInside(bodyStart) && !state.isEmpty(bodyStart); bodyStart++) {
    if (/<\/details/i.test(textOf(bodyStart))) return false
  }
  // Inner disclosures raise the depth, so `</details>` ends this one only at 0.
  let bodyEnd = bodyStart
  for (let depth = 1; isInside(bodyEnd); bodyEnd++) {
    const text = textOf(bodyEnd)
    if (/^<details[\s>]/i.test(text) && !/<\/details/i.test(text)) depth++
    else if (/^<\/details>\s*$/i.test(text) && --depth === 0) break
  }
  // When the loop runs out instead, `bodyEnd` is already past the last line.
  const isClosed = isInside(bodyEnd)
  const end = isClosed ? bodyEnd + 1 : bodyEnd

  const open = state.push('details_open', 'details', 1)
  open.content = state.getLines(startLine, bodyStart, state.blkIndent, false)
  open.map = [startLine, end]
  open.meta = { isClosed }
  readLines(bodyStart, bodyEnd)
  state.push('details_close', 'details', -1)
  state.line = end
  return true
}
