/** What a markdown text is made of. Nodes are never changed: a part that grew is a new node. */

export type TextNode = { type: 'text'; content: string; center?: boolean }
/** Markup that is too much to draw, as it was written. */
export type SourceNode = { type: 'source'; content: string }
/**
 * The default drawing and `plainText` both read `code`.
 */
export type InlineCodeNode = { type: 'inline_code'; code: string; raw: string }
export type MathInlineNode = { type: 'math_inline'; content: string; raw: string; loading?: boolean }
export type ImageNode = { type: 'image'; src: string; alt: string; title?: string; width?: string }
export type FootnoteReferenceNode = { type: 'footnote_reference'; id: string; raw: string }
export type FootnoteAnchorNode = { type: 'footnote_anchor'; id: string }
export type CheckboxNode = { type: 'checkbox'; checked: boolean }
export type HardBreakNode = { type: 'hardbreak' }
/**
 * One shape for three marks, which nest through `children`: bold inside italics is an `emphasis`
 * holding a `strong`.
 */
export type SpanNode = { type: 'strong' | 'emphasis' | 'strikethrough'; children: MarkdownNode[] }

export type LinkNode = {
  type: 'link'
  href: string
  title: string
  /** The label as plain text. */
  text: string
  children: MarkdownNode[]
  /** Still arriving: the address may be cut short. */
  loading: boolean
}

/**
 * The three types share a shape so that a component table can give each its own component. Without
 * one, all are drawn as a plain `pre`.
 */
export type CodeNode = {
  type: 'code_block' | 'shell' | 'mermaid'
  language: string
  code: string
  /** Still arriving. */
  loading: boolean
}
export type MathBlockNode = { type: 'math_block'; content: string; raw: string; loading: boolean }

/**
 * `tight_text` holds words directly, and is drawn as a `div` where a paragraph would be a `p`.
 */
export type ContainerNode = {
  type: 'paragraph' | 'blockquote' | 'list_item' | 'tight_text'
  children: MarkdownNode[]
}
export type HeadingNode = { type: 'heading'; level: number; children: MarkdownNode[] }
/**
 * `start` counts only when `ordered` is set, and 1 is drawn without an attribute.
 */
export type ListNode = { type: 'list'; ordered: boolean; start: number; children: MarkdownNode[] }
export type TableNode = { type: 'table'; children: TableRowNode[] }
/**
 * Cells have no `type` and hang under `cells`, so a walk that follows `children` stops at the row.
 */
export type TableRowNode = { type: 'table_row'; header: boolean; cells: TableCell[] }
export type TableCell = { align: '' | 'left' | 'center' | 'right'; children: MarkdownNode[] }
export type ThematicBreakNode = { type: 'thematic_break' }
export type FootnoteNode = { type: 'footnote'; id: string; children: MarkdownNode[] }

/** One element of inline or block HTML that passed the allow-list. */
export type HtmlNode = {
  type: 'html_inline' | 'html_block'
  tag: string
  attributes: Record<string, string>
  children: MarkdownNode[]
}

export type MarkdownNode =
  | TextNode
  | SourceNode
  | InlineCodeNode
  | MathInlineNode
  | ImageNode
  | FootnoteReferenceNode
  | FootnoteAnchorNode
  | CheckboxNode
  | HardBreakNode
  | SpanNode
  | LinkNode
  | CodeNode
  | MathBlockNode
  | ContainerNode
  | HeadingNode
  | ListNode
  | TableNode
  | TableRowNode
  | ThematicBreakNode
  | FootnoteNode
  | HtmlNode

/**
 * Derived from the union, so a type added there is at once accepted as a key of a component table.
 */
export type NodeType = MarkdownNode['type']

/**
 * Walks the tree depth first and joins the words without a separator: a `strong` around "a", the
 * text " b" and the inline code "c" give "a bc". An image counts with its alt text. A node with no
 * words of its own, such as a hard break or a checkbox, adds nothing, and an empty list gives an
 * empty string.
 */
export function plainText(nodes: readonly MarkdownNode[]): string {
  let text = ''
  for (const node of nodes) {
    if ('children' in node) text += plainText(node.children as MarkdownNode[])
    else if (node.type === 'image') text += node.alt
    else if (node.type === 'inline_code') text += node.code
    else if ('content' in node) text += node.content
  }
  return text
}
