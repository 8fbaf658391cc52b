/**
 * Bounds the work of parsing. Work is counted in steps, never in time: a text has to come out the same on every
 * machine, and in whatever pieces it arrives. What exceeds a limit becomes a `source` token and shows as written.
 */
import type { Env, MarkdownIt, StateBlock, StateInline, Token } from 'markdown-it'

/** Deeper than anyone writes: below this, quotes in quotes are plain text. */
const MAX_DEPTH = 24
/** How often a line may be examined. Ordinary lines are, about once for each level of nesting. */
const STEPS_PER_LINE = 32
/** A bar alone makes a cell of three tokens; more than that are cells that a short row is filled up with. */
const TOKENS_PER_CHARACTER = 3
const ALLOWANCE = 300

const MAX_INLINE_LENGTH = 64_000
/** Each mark may start a search through the rest of its paragraph. */
const MAX_MARKS_TIMES_LENGTH = 40_000_000
const MARKS = /[*_~`[<$\\&:@]/g
const INLINE_STEPS_PER_CHARACTER = 8

/** The work spent since the last blank line between two outermost blocks. */
type Meter = { firstLine: number; lastLine: number; firstToken: number; steps: number; isSpent: boolean }

const meters = new WeakMap<StateBlock, Meter>()

export function useParseLimits(md: MarkdownIt) {
  md.block.ruler.before('table', 'block_limit', blockLimit, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  })
  md.inline.ruler.before('text', 'inline_limit', inlineLimit)
}

/** Runs at every line. Once the limit is spent it ends the open blocks, and takes the lines up to the next gap. */
function blockLimit(state: StateBlock, line: number, endLine: number, silent: boolean): boolean {
  const isSpent = spend(state, line, !silent && state.level === 0)
  if (silent) return isSpent
  if (!isSpent && state.level < MAX_DEPTH) return false

  let end = line + 1
  while (end < endLine && !state.isEmpty(end) && state.sCount[end]! >= state.blkIndent) end++
  const token = state.push('source', '', 0)
  token.content = state.getLines(line, end, state.blkIndent, false)
  token.map = [line, end]
  state.line = end
  return true
}

function spend(state: StateBlock, line: number, isOutermost: boolean): boolean {
  let meter = meters.get(state)
  if (!meter || (isOutermost && state.isEmpty(line - 1))) {
    meter = { firstLine: line, lastLine: line, firstToken: state.tokens.length, steps: 0, isSpent: false }
    meters.set(state, meter)
  }
  meter.steps++
  meter.lastLine = Math.max(meter.lastLine, line)
  const lines = meter.lastLine - meter.firstLine
  const characters = state.eMarks[meter.lastLine]! - (state.eMarks[meter.firstLine - 1] ?? -1)
  meter.isSpent ||=
    meter.steps > lines * STEPS_PER_LINE + ALLOWANCE ||
    state.tokens.length - meter.firstToken > characters * TOKENS_PER_CHARACTER + ALLOWANCE
  return meter.isSpent
}

class TooMuchWork extends Error {}

function inlineLimit({ env }: StateInline): boolean {
  const budget = env.budget as { steps: number } | undefined
  if (budget && --budget.steps < 0) throw new TooMuchWork()
  return false
}

/** The tokens of a run of text; undefined if it is too long or too tangled. */
export function parseInlineWithinLimits(md: MarkdownIt, content: string, env: Env): Token[] | undefined {
  if (content.length > MAX_INLINE_LENGTH) return undefined
  if ((content.match(MARKS)?.length ?? 0) * content.length > MAX_MARKS_TIMES_LENGTH) return undefined
  try {
    const budget = { steps: content.length * INLINE_STEPS_PER_CHARACTER + ALLOWANCE }
    return md.parseInline(content, { ...env, budget })[0]?.children ?? []
  } catch (error) {
    if (error instanceof TooMuchWork) return undefined
    throw error
  }
}
