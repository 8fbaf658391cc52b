import type { StateBlock } from 'markdown-it'

/** What the rules for HTML blocks with Markdown in them have in common. */
export const blockLines = (state: StateBlock, endLine: number) => ({
  /** A line without its indentation. */
  textOf: (line: number) => state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]),
  /** Whether a line is still in the list or quote around the block, as a blank one always is. */
  isInside: (line: number) =>
    line < endLine && (state.isEmpty(line) || state.sCount[line]! >= state.blkIndent),
  /** Reads the lines from `first` up to `end` as Markdown. */
  readLines(first: number, end: number) {
    const { lineMax } = state
    state.lineMax = end
    state.md.block.tokenize(state, first, end)
    state.lineMax = lineMax
  },
})
