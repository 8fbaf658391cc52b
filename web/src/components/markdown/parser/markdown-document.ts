import type { Token } from 'markdown-it'
import { buildBlocks, type Span } from './block-nodes'
import type { Parser } from './create-parser'
import { withinDrawLimits } from './draw-limits'
import type { MarkdownNode } from './nodes'
import { trimBlockEnd } from './unfinished'

type Reference = { href: string; title: string }
type Definitions = { references: Record<string, Reference>; footnotes: Record<string, true> }

/** Every use of a reference copies it, and a use takes three characters. */
const MAX_REFERENCE_LENGTH = 4096

const isBlank = (line: string) => /^[ \t]*\n$/.test(line)
const noDefinitions = (): Definitions => ({ references: Object.create(null), footnotes: Object.create(null) })

/**
 * The blocks of a text that grows at its end. Only the last blocks are read again when more arrives; those before
 * them are settled, and stay the very same objects.
 */
export function createMarkdownDocument(parser: Parser) {
  let text = ''
  let isComplete = false
  let settled: MarkdownNode[] = []
  let open: MarkdownNode[] = []
  let openStart = 0
  let definitions = noDefinitions()
  const spans = new WeakMap<MarkdownNode, Span>()
  const spanOf = (node: MarkdownNode) => spans.get(node)!

  function update(content: string, complete = true): readonly MarkdownNode[] {
    const isPlain = !content.includes('\r') && !content.includes('\0')
    const next = isPlain ? content : content.replace(/\r\n?/g, '\n').replaceAll('\0', '\ufffd')
    // Comparing is many times faster than startsWith, and this happens in every frame.
    const isContinued = next.slice(0, text.length) === text
    // What was decided because the text had ended doesn't hold when it goes on after all.
    if (!isContinued || (isComplete && next !== text)) {
      settled = []
      open = []
      openStart = 0
      definitions = noDefinitions()
    }
    text = next
    isComplete = complete

    let piece = readOpenPiece()
    let previous: (MarkdownNode | undefined)[] = open
    const labels = define(piece)
    if (labels.size > 0) {
      // A definition may stand below the words that use it.
      previous = settled.concat(open).map((node) => (mentions(node, labels) ? undefined : node))
      settled = []
      if (openStart > 0) {
        openStart = 0
        piece = readOpenPiece()
      }
    }
    const { tokens, lineStarts } = piece
    const source = { parser, env: definitions, tokens, text, lineStarts, arriving: !isComplete, spans }
    const nodes = buildBlocks(source, previous)
    const count = settledCount(nodes)
    if (count > 0) {
      openStart = spanOf(nodes[count]!).start
      settled = settled.concat(nodes.slice(0, count))
    }
    open = nodes.slice(count)
    return withinDrawLimits(settled.concat(open), text, spanOf)
  }

  function readOpenPiece() {
    const source = text.slice(openStart)
    const tokens: Token[] = []
    const env = { ...noDefinitions(), arriving: !isComplete }
    parser.block.parse(isComplete ? source : trimBlockEnd(source), parser, env, tokens)
    const lineStarts = [openStart]
    for (let at = source.indexOf('\n'); at >= 0; at = source.indexOf('\n', at + 1))
      lineStarts.push(openStart + at + 1)
    if (lineStarts.at(-1) !== text.length) lineStarts.push(text.length)
    return { tokens, lineStarts, references: env.references }
  }

  /** The number of blocks that later text can't change: those before a blank line and a whole line after it. */
  function settledCount(nodes: readonly MarkdownNode[]): number {
    // "2" may yet become "2. Second", and belong to the list above.
    const lastBreak = text.lastIndexOf('\n')
    for (let index = nodes.length - 1; index > 0; index--) {
      const { start } = spanOf(nodes[index]!)
      const lineBefore = text.slice(text.lastIndexOf('\n', start - 2) + 1, start)
      if (start <= lastBreak && isBlank(lineBefore)) return index
    }
    return 0
  }

  /** Keeps the definitions of the piece that are certain by now. Returns the labels that are new. */
  function define({ tokens, lineStarts, references }: ReturnType<typeof readOpenPiece>): Set<string> {
    const labels = new Set<string>()
    let certainUpTo: number | undefined
    for (const { type, map, meta } of tokens) {
      if (type !== 'reference_definition' && type !== 'footnote_open') continue
      // Until a blank line follows, the address may be cut short or a title may be missing.
      certainUpTo ??= isComplete ? text.length : lastBlankLine(lineStarts)
      if (lineStarts[map![0]]! > certainUpTo) break

      const label = String(meta?.label ?? meta?.id)
      if (type === 'footnote_open') {
        if (!definitions.footnotes[label]) labels.add(`^${label}`)
        definitions.footnotes[label] = true
      } else if (!definitions.references[label]) {
        const { href, title } = references[label]!
        const isUsable = href.length + title.length <= MAX_REFERENCE_LENGTH
        definitions.references[label] = isUsable ? { href, title } : { href: '', title: '' }
        labels.add(label)
      }
    }
    return labels
  }

  function lastBlankLine(lineStarts: readonly number[]): number {
    return lineStarts.findLast((start, line) => isBlank(text.slice(start, lineStarts[line + 1]))) ?? -1
  }

  function mentions(node: MarkdownNode, labels: ReadonlySet<string>): boolean {
    const { start, end } = spanOf(node)
    for (const [, label = ''] of text.slice(start, end).matchAll(/\[([^[\]]*)\]/g)) {
      // With escapes or quote marks in it, a label reads otherwise than it is written.
      if (/[\\\n]/.test(label)) return true
      if (labels.has(label) || labels.has(parser.utils.normalizeReference(label))) return true
    }
    return false
  }

  return { update }
}
