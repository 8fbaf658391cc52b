import type { Env, Token } from 'markdown-it'
import type { Parser } from './create-parser'
import { blockHtmlNodes, detailsNode, mixedHtmlNodes } from './html-nodes'
import { inlineNodes, ownCopy } from './inline-nodes'
import type { CodeNode, MarkdownNode, TableCell, TableRowNode } from './nodes'
import { parseInlineWithinLimits } from './parse-limits'
import { trimInlineEnd } from './unfinished'

/** The place of a node in the whole text, and whether the node can be taken over as it is when the text has grown. */
export type Span = { start: number; end: number; form: number; settled: boolean }

export type BlockSource = {
  parser: Parser
  env: Env
  tokens: readonly Token[]
  /** The whole text, and where in it each parsed line starts; the last entry is the end. */
  text: string
  lineStarts: readonly number[]
  /** More text is to come. */
  arriving: boolean
  spans: WeakMap<MarkdownNode, Span>
}

/** The former nodes at the same places; undefined for one that has to be built anew. */
type Previous = readonly (MarkdownNode | undefined)[]

const SHELLS = new Set(['sh', 'bash', 'zsh', 'fish', 'shell', 'console', 'shellscript'])

/** The Markdown inside each disclosure and HTML table, without the HTML around it. */
const bodies = new WeakMap<MarkdownNode, MarkdownNode[]>()

/** Builds nodes from block tokens. Every part that stood there before, unchanged, stays the same object. */
export function buildBlocks(source: BlockSource, previous: Previous): MarkdownNode[] {
  const { parser, env, tokens, text, lineStarts, arriving, spans } = source
  const openIndex = arriving ? lastLeaf(tokens) : -1
  let index = 0

  function siblings(before: Previous = []): MarkdownNode[] {
    const nodes: MarkdownNode[] = []
    while (index < tokens.length && tokens[index]!.nesting >= 0) {
      const node = block(before[nodes.length])
      if (node) nodes.push(node)
    }
    return nodes
  }

  function block(before?: MarkdownNode): MarkdownNode | undefined {
    const token = tokens[index]!
    const [firstLine, endLine] = token.map ?? [0, 0]
    const start = lineStarts[firstLine]!
    const end = lineStarts[endLine] ?? lineStarts.at(-1)!
    const known = before && spans.get(before)
    const closeIndex = closing(index)
    const form = formOf(index, closeIndex)
    if (known?.settled && known.start === start && known.end === end && known.form === form) {
      index = closeIndex + 1
      return before
    }
    const node = build(token, before)
    index = closeIndex + 1
    if (node) spans.set(node, { start, end, form, settled: openIndex < 0 || openIndex > closeIndex })
    return node
  }

  function build(token: Token, before?: MarkdownNode): MarkdownNode | undefined {
    index++
    const inside = () => siblings(before && 'children' in before ? (before.children as MarkdownNode[]) : [])
    switch (token.type) {
      case 'paragraph_open':
        return { type: token.hidden ? 'tight_text' : 'paragraph', children: inline(tokens[index]!) }
      case 'heading_open':
        return { type: 'heading', level: Number(token.tag.slice(1)), children: inline(tokens[index]!) }
      case 'bullet_list_open':
      case 'ordered_list_open': {
        const ordered = token.type === 'ordered_list_open'
        return { type: 'list', ordered, start: Number(token.attrGet('start') ?? 1), children: inside() }
      }
      case 'list_item_open':
        return { type: 'list_item', children: withCheckbox(inside()) }
      case 'blockquote_open':
        return { type: 'blockquote', children: inside() }
      case 'footnote_open':
        return { type: 'footnote', id: String(token.meta?.id), children: inside() }
      case 'table_open':
        return { type: 'table', children: rows(before?.type === 'table' ? before.children : []) }
      case 'tr_open':
        return { type: 'table_row', header: tokens[index]!.type === 'th_open', cells: cells() }
      case 'fence':
      case 'code_block':
        return codeNode(token)
      case 'math_block': {
        const { close, loading } = token.meta as { close: string; loading: boolean }
        const raw = `${token.markup}${token.content}${close}`
        return { type: 'math_block', content: ownCopy(token.content), raw, loading }
      }
      case 'details_open': {
        const body = siblings(before && bodies.get(before))
        const node = detailsNode(token.content, body, token.meta?.isClosed === true)
        bodies.set(node, body)
        return node
      }
      case 'html_table_open':
        return htmlTable(before && bodies.get(before))
      case 'source':
        return { type: 'source', content: token.content }
      case 'hr':
        return { type: 'thematic_break' }
      case 'html_block': {
        const children = blockHtmlNodes(token.content)
        // Comments and closing tags leave nothing to draw.
        const isEmpty = children.every((child) => child.type === 'text' && !child.content.trim())
        return isEmpty ? undefined : { type: 'html_block', tag: 'div', attributes: {}, children }
      }
      default:
        return undefined
    }
  }

  function htmlTable(before: Previous = []): MarkdownNode {
    const parts: (string | MarkdownNode)[] = []
    const body: MarkdownNode[] = []
    while (tokens[index]!.nesting >= 0) {
      const part =
        tokens[index]!.type === 'table_tags' ? tokens[index++]!.content : block(before[body.length])
      if (part) parts.push(part)
      if (typeof part === 'object') body.push(part)
    }
    const node: MarkdownNode = {
      type: 'html_block',
      tag: 'div',
      attributes: {},
      children: mixedHtmlNodes(parts),
    }
    bodies.set(node, body)
    return node
  }

  /** The rows of head and body in one list, since the elements that hold them say nothing more. */
  function rows(before: readonly TableRowNode[]): TableRowNode[] {
    const found: TableRowNode[] = []
    while (tokens[index]!.type !== 'table_close') {
      if (tokens[index]!.type === 'tr_open') found.push(block(before[found.length]) as TableRowNode)
      else index++
    }
    return found
  }

  function cells(): TableCell[] {
    const found: TableCell[] = []
    for (; tokens[index]!.type !== 'tr_close'; index += 3) {
      const align = /\w+$/.exec(String(tokens[index]!.attrGet('style') ?? ''))?.[0] ?? ''
      found.push({ align: align as TableCell['align'], children: inline(tokens[index + 1]!) })
    }
    return found
  }

  function codeNode(token: Token): CodeNode {
    const language = (token.type === 'fence' ? token.info : '').trim().split(/\s+/, 1)[0]!
    const type =
      language.toLowerCase() === 'mermaid' ? 'mermaid' : SHELLS.has(language) ? 'shell' : 'code_block'
    const code = ownCopy(token.content.replace(/\n$/, ''))
    return { type, language, code, loading: token === tokens[openIndex] && !isClosed(token) }
  }

  function isClosed({ map, markup }: Token): boolean {
    const [firstLine, endLine] = map!
    const lastLine = text
      .slice(lineStarts[endLine - 1], lineStarts[endLine])
      .replace(/^[\s>]+/, '')
      .trimEnd()
    return endLine - firstLine > 1 && lastLine.startsWith(markup) && !/[^`~]/.test(lastLine)
  }

  function inline(token: Token): MarkdownNode[] {
    const isOpen = token === tokens[openIndex]
    const content = isOpen ? trimInlineEnd(token.content) : token.content
    if (!content) return []
    const parsed = parseInlineWithinLimits(parser, content, { ...env, arriving: isOpen })
    return parsed ? inlineNodes(parsed, isOpen) : [{ type: 'source', content }]
  }

  function closing(open: number): number {
    const { nesting, level } = tokens[open]!
    if (nesting === 0) return open
    let close = open + 1
    while (tokens[close]!.level !== level) close++
    return close
  }

  /** A hash of how some lines are read. Later lines may change that: a list grows loose, or a formula is none. */
  function formOf(open: number, close: number): number {
    let hash = 0
    for (let at = open; at <= close; at++) {
      const { type, content, hidden } = tokens[at]!
      hash = (hash * 31 + type.length * 7 + content.length * 2 + Number(hidden)) | 0
    }
    return hash
  }

  return siblings(previous)
}

const TABLE_PARTS = /^t(?:head|body|[rhd])_open$/

/** The token in which the text ends: an open piece, or a block that has just begun. Empty cells only fill a row. */
const lastLeaf = (tokens: readonly Token[]) =>
  tokens.findLastIndex(
    ({ type, content, nesting }) => nesting >= 0 && (type === 'inline' ? content : !TABLE_PARTS.test(type)),
  )

/** Makes a checkbox of `[ ]` or `[x]` in front of a list item. */
function withCheckbox(children: MarkdownNode[]): MarkdownNode[] {
  const [first] = children
  if (first?.type !== 'tight_text' && first?.type !== 'paragraph') return children
  const [text] = first.children
  const [mark, state] = (text?.type === 'text' && /^\[([ xX])\](?:\s+|$)/.exec(text.content)) || []
  if (text?.type !== 'text' || mark === undefined) return children
  const rest = text.content.slice(mark.length)
  first.children.splice(0, 1, { type: 'checkbox', checked: state !== ' ' }, { type: 'text', content: rest })
  return children
}
