/** Bounds the work of drawing: a few characters of markup can ask for far more than a page can lay out at once. */
import { splitScriptRuns } from '@/utils/script-runs'
import type { HtmlNode, MarkdownNode, SourceNode } from './nodes'

/** Weights count in plain elements, of which a page draws some 50,000 in a second. */
const MAX_BLOCK_WEIGHT = 24_000
const MAX_TEXT_WEIGHT = 24_000
/** A long document may weigh more, since it is drawn piece by piece. Ordinary prose stays well below this. */
const WEIGHT_PER_CHARACTER = 0.25
const SOURCE_WEIGHT = 20

const weights = new WeakMap<MarkdownNode, number>()

function weightOf(node: MarkdownNode): number {
  let weight = weights.get(node)
  if (weight === undefined) {
    weight = ownWeight(node) + ('children' in node ? passesOver(node) * totalWeight(node.children) : 0)
    weights.set(node, weight)
  }
  return weight
}

/** How often the browser lays out a node's content: several times in a ruby, and again for each ruby around it. */
const passesOver = (node: MarkdownNode) => (node.type === 'html_inline' && node.tag === 'ruby' ? 4 : 1)

const totalWeight = (nodes: readonly MarkdownNode[]) => nodes.reduce((sum, node) => sum + weightOf(node), 0)

/** A command is one symbol, however long its name. */
const symbolsIn = (formula: string) => formula.replace(/\\[a-z]+/gi, 'x').replace(/[\s{}]/g, '').length

const RIGHT_TO_LEFT =
  /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc][\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc ]*|[\u200f\u202a-\u202e\u2066-\u2069]/g
const PILED_MARKS = /[\p{M}\u200d]{30,}/gu
/** Thai, Lao, Burmese and Khmer, whose words the browser has to find in a dictionary. */
const UNSPACED_RUNS = /[\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff]{200,}/g
const LONG_LINES = /^.{1000,}/gm

const sumOfSquares = (counts: readonly number[]) => counts.reduce((sum, count) => sum + count ** 2, 0)
const lengthsOf = (text: string, runs: RegExp) => (text.match(runs) ?? []).map(({ length }) => length)

/**
 * The browser's work for a line grows with the square of its changes of direction, of the marks on one letter, of a run
 * without blanks between its words, and of its tabs.
 */
function shapingWeight(text: string): number {
  const tabs = (text.match(LONG_LINES) ?? []).map((line) => line.split('\t').length - 1)
  return (
    4 * (text.match(RIGHT_TO_LEFT)?.length ?? 0) +
    sumOfSquares(lengthsOf(text, PILED_MARKS)) / 30 +
    sumOfSquares(lengthsOf(text, UNSPACED_RUNS)) / 2000 +
    sumOfSquares(tabs) / 200
  )
}

/** Each run of a script is an element. The shorter they are, the more of them stand in one line, and slow it down. */
function scriptWeight(text: string): number {
  const runs = splitScriptRuns(text).length
  return runs > 1 ? runs + runs ** 2 / text.length : runs
}

const htmlChildren = ({ children }: HtmlNode) =>
  children.filter((child): child is HtmlNode => child.type === 'html_block')

/** A table is laid out as a whole grid, also where it has no cells, and one cell may span a thousand columns. */
function gridWeight(table: HtmlNode): number {
  const rows = htmlChildren(table).flatMap(htmlChildren)
  let widestRow = 0
  // A cell that reaches down pushes those of the later rows aside.
  let pushedBy = 0
  for (const row of rows) {
    let width = 0
    for (const { attributes } of htmlChildren(row)) {
      const columns = Math.max(Number.parseInt(attributes.colspan ?? '') || 1, 1)
      if ((attributes.rowspan ?? '1') === '1') width += columns
      else pushedBy += columns
    }
    widestRow = Math.max(widestRow, width)
  }
  return (widestRow + pushedBy) * (1 + rows.length / 4)
}

function ownWeight(node: MarkdownNode): number {
  switch (node.type) {
    case 'text':
      return scriptWeight(node.content) + shapingWeight(node.content)
    case 'inline_code':
      return 1 + shapingWeight(node.code)
    case 'table_row':
      return node.cells.reduce((sum, cell) => sum + 1 + totalWeight(cell.children), 2)
    case 'paragraph':
    case 'heading':
    case 'blockquote':
    case 'list':
    case 'list_item':
    case 'thematic_break':
      return 3
    case 'html_block':
      return node.tag === 'table' ? 1 + gridWeight(node) : 1
    case 'checkbox':
      return 60
    case 'link':
    case 'image':
    case 'footnote':
    case 'footnote_reference':
      return 24
    case 'math_inline':
    case 'math_block':
      return 15 + 4 * symbolsIn(node.content)
    case 'code_block':
    case 'shell':
    case 'mermaid':
      // A widget makes elements of its text; other code stays text.
      return (
        shapingWeight(node.code) + (node.language.toLowerCase() === 'spec' ? 600 + node.code.length / 2 : 60)
      )
    default:
      return 1
  }
}

/**
 * The blocks to draw. One that is too heavy shows as source, and so does all the rest once the text as a whole is.
 * The outcome for a block depends only on the blocks before it, so it holds however the text goes on.
 */
export function withinDrawLimits(
  blocks: readonly MarkdownNode[],
  text: string,
  spanOf: (block: MarkdownNode) => { start: number; end: number },
): MarkdownNode[] {
  const drawn: MarkdownNode[] = []
  let spent = 0
  for (const block of blocks) {
    const { start, end } = spanOf(block)
    const left = MAX_TEXT_WEIGHT + start * WEIGHT_PER_CHARACTER - spent
    const weight = weightOf(block)
    if (weight <= Math.min(left, MAX_BLOCK_WEIGHT)) {
      drawn.push(block)
      spent += weight
    } else if (left >= SOURCE_WEIGHT) {
      drawn.push(sourceFor(block, text.slice(start, end)))
      spent += SOURCE_WEIGHT
    } else {
      drawn.push(sourceFor(block, text.slice(start)))
      break
    }
  }
  return drawn
}

const sources = new WeakMap<MarkdownNode, SourceNode>()

/** The source of a block as a node. While the text stays the same so does the node, and it isn't drawn again. */
function sourceFor(block: MarkdownNode, written: string): SourceNode {
  const content = written.trimEnd()
  const known = sources.get(block)
  if (known?.content === content) return known
  const source: SourceNode = { type: 'source', content }
  sources.set(block, source)
  return source
}
