import type { Token } from 'markdown-it'
import { buildBlocks, type Span } from './block-nodes'
import type { Parser } from './create-parser'
import type { MarkdownNode } from './nodes'
import { trimBlockEnd } from './unfinished'

type Definitions = { references: Record<string, object>; footnotes: Record<string, true> }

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
  let definitions: Definitions = { references: {}, footnotes: {} }
  const spans = new WeakMap<MarkdownNode, Span>()

  function update(content: string, complete = true): readonly MarkdownNode[] {
    const isPlain = !content.includes('\r') && !content.includes('\0')
    const next = isPlain ? content : content.replace(/\r\n?/g, '\n').replaceAll('\0', '\ufffd')
    // Comparing is many times faster than startsWith, and this happens in every frame.
    if (next.slice(0, text.length) !== text) {
      settled = []
      open = []
      openStart = 0
      definitions = { references: {}, footnotes: {} }
    }
    text = next
    isComplete = complete

    let piece = parse(openStart, text.length, open)
    const labels = define(piece)
    if (labels.size > 0) {
      settled = settled.map((node) => (mentions(node, labels) ? parseAgain(node) : node))
      piece = parse(openStart, text.length, [])
    }
    const count = settledCount(piece)
    if (count > 0) {
      openStart = spans.get(piece.nodes[count]!)!.start
      settled = settled.concat(piece.nodes.slice(0, count))
    }
    open = piece.nodes.slice(count)
    return settled.concat(open)
  }

  function parse(start: number, end: number, previous: readonly MarkdownNode[]) {
    const arriving = !isComplete && end === text.length
    const source = text.slice(start, end)
    const tokens: Token[] = []
    // What this piece defines counts for now: the address at its end may be cut short.
    const env = {
      references: Object.create(definitions.references),
      footnotes: Object.create(definitions.footnotes),
      arriving,
    }
    parser.block.parse(arriving ? trimBlockEnd(source) : source, parser, env, tokens)
    env.arriving = false
    const lineStarts = [start]
    for (let at = source.indexOf('\n'); at >= 0; at = source.indexOf('\n', at + 1))
      lineStarts.push(start + at + 1)
    if (lineStarts.at(-1) !== end) lineStarts.push(end)
    const nodes = buildBlocks({ parser, env, tokens, text, lineStarts, arriving, spans }, previous)
    return { nodes, tokens, env, lineStarts }
  }
  type Piece = ReturnType<typeof parse>

  /** How many of the last blocks nothing can change any more. */
  function settledCount({ nodes, lineStarts }: Piece): number {
    for (let index = nodes.length - 1; index > 0; index--) {
      const { start } = spans.get(nodes[index]!)!
      const line = lineStarts.indexOf(start)
      // "2" may yet become "2. Second", and belong to the list above.
      const isWhole = text[(lineStarts[line + 1] ?? 0) - 1] === '\n'
      const isApart = text.slice(lineStarts[line - 1], start).trim() === ''
      const { type } = nodes[index - 1]!
      if (isWhole && (isApart || type === 'heading' || type === 'thematic_break')) return index
    }
    return 0
  }

  /** Keeps what the piece defines for good, and answers the labels that are new. */
  function define({ tokens, env, lineStarts }: Piece): Set<string> {
    const labels = new Set<string>()
    for (const { type, map, meta } of tokens) {
      const kind =
        type === 'reference_definition' ? 'references' : type === 'footnote_open' ? 'footnotes' : undefined
      if (!kind || !map || (!isComplete && text[(lineStarts[map[1]] ?? 0) - 1] !== '\n')) continue
      const label = String(kind === 'references' ? meta?.label : meta?.id)
      if (label in definitions[kind]) continue
      definitions[kind][label] = env[kind][label]
      labels.add(kind === 'references' ? label : `^${label}`)
    }
    return labels
  }

  /** A definition may stand below the words that use it. */
  function mentions(node: MarkdownNode, labels: ReadonlySet<string>): boolean {
    const { start, end } = spans.get(node)!
    for (const [, label = ''] of text.slice(start, end).matchAll(/\[([^[\]]+)\]/g)) {
      if (labels.has(label.startsWith('^') ? label : parser.utils.normalizeReference(label))) return true
    }
    return false
  }

  function parseAgain(node: MarkdownNode): MarkdownNode {
    const { start, end } = spans.get(node)!
    return parse(start, end, []).nodes[0] ?? node
  }

  return { update }
}
