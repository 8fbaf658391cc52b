/*
 * Turns markdown nodes into Vue's virtual nodes. `MarkdownBlocks` keeps a memo for each outermost
 * block, and a `MarkdownBlock` hands its node to `drawNode`, which prefers a component from the
 * surface's table and otherwise picks an element by type. Nested blocks become components again
 * through `drawBlocks`, while inline nodes are drawn as part of the block around them. What is
 * drawn again is decided by identity: a node changed in place would keep its old look, and a new
 * `surface` object draws everything anew.
 */
import {
  type Component,
  defineComponent,
  type FunctionalComponent,
  h,
  type PropType,
  type VNode,
  withMemo,
} from 'vue'
import type { MarkdownNode, TableCell } from '../parser/nodes'
import { type ComponentTable, nodeComponents } from './component-tables'
import MarkdownImage from './markdown-image.vue'
import MathNode from './math-node.vue'

/** What the nodes of one rendered text have in common. */
export type Surface = { renderId: string; isDark: boolean; components: ComponentTable }

/** Draws one block, and again only when its node is another one. */
const MarkdownBlock = defineComponent({
  name: 'MarkdownBlock',
  props: {
    node: { type: Object as PropType<MarkdownNode>, required: true },
    surface: { type: Object as PropType<Surface>, required: true },
  },
  // The props are read inside the render function, so that a new node or surface triggers it. The
  // 0 is only a key, as the block has a single root.
  setup: (props) => () => drawNode(props.node, 0, props.surface),
})

/** Draws a whole text. Its blocks from last time aren't even compared again. */
export const MarkdownBlocks = defineComponent({
  name: 'MarkdownBlocks',
  props: {
    nodes: { type: Array as PropType<readonly MarkdownNode[]>, required: true },
    surface: { type: Object as PropType<Surface>, required: true },
    /** New blocks fade in. */
    animated: Boolean,
  },
  setup(props) {
    // The memo's cache, one slot for each position. It belongs to this instance, so two texts
    // never share drawn blocks.
    const drawn: VNode[] = []
    function drawBlock(node: MarkdownNode, key: number) {
      const { surface, animated } = props
      // The class is on each block: on the text as a whole, removing it would restyle everything at once.
      const look = animated ? 'md-arriving' : undefined
      // The class depends on the block before, so it is part of the memo: a block whose
      // predecessor becomes a heading is drawn again although its own node is the same.
      const place = placeClass(props.nodes, key)
      // `animated` is left out of the list on purpose of the memo: when it changes, a block that
      // is already drawn keeps its class until its node, surface or place changes.
      return withMemo(
        [node, surface, place],
        () => h(MarkdownBlock, { key, node, surface, class: classesOf(look, place) }),
        drawn,
        key,
      )
    }
    return () => h('div', { 'data-markdown': '' }, props.nodes.map(drawBlock))
  },
})

/**
 * The first block has nothing before it and gets no class. A heading written as HTML counts as
 * well: `h2` matches, `hr` doesn't.
 */
function placeClass(nodes: readonly MarkdownNode[], index: number) {
  const before = nodes[index - 1]
  const isHeading = before?.type === 'heading' || (before?.type === 'html_block' && /^h\d$/.test(before.tag))
  return isHeading ? 'md-after-heading' : undefined
}

/**
 * Gives undefined rather than an empty string when no name is left, so that no empty class
 * attribute is written.
 */
const classesOf = (...names: (string | undefined)[]) => names.filter(Boolean).join(' ') || undefined

/**
 * Each child is a component of its own and is skipped while its node, surface and class stay the
 * same. `tight_text` is only a wrapper around words and is drawn without one.
 */
const drawBlocks = (nodes: readonly MarkdownNode[], surface: Surface): VNode[] =>
  nodes.map((node, key) =>
    node.type === 'tight_text'
      ? drawNode(node, key, surface)
      : h(MarkdownBlock, { key, node, surface, class: placeClass(nodes, key) }),
  )

const drawInline = (nodes: readonly MarkdownNode[], surface: Surface): VNode[] =>
  nodes.map((node, index) => drawNode(node, index, surface))

/** Draws the nodes inside a node, for node components. */
export const InlineNodes: FunctionalComponent<{ nodes: readonly MarkdownNode[]; customId: string }> = (
  props,
) =>
  drawInline(props.nodes, {
    renderId: props.customId,
    isDark: false,
    components: nodeComponents(props.customId),
  })
// Declared so that Vue also accepts `custom-id` from a template as `customId`; without a
// declaration, a functional component gets the names as they were passed.
InlineNodes.props = ['nodes', 'customId']

function drawNode(node: MarkdownNode, index: number, surface: Surface): VNode {
  // Looked up first, so a table can replace the drawing of any type, including those the switch
  // below handles.
  const component = surface.components[node.type]
  if (component) return drawWith(component, node, index, surface)
  const key = index
  switch (node.type) {
    case 'text':
      return h('span', { key }, node.content)
    case 'source':
      return h('span', { key, class: 'md-source' }, drawSource(node.content))
    case 'strong':
      return h('strong', { key }, drawInline(node.children, surface))
    case 'emphasis':
      return h('em', { key }, drawInline(node.children, surface))
    case 'strikethrough':
      return h('s', { key }, drawInline(node.children, surface))
    case 'link':
      // Only the label is drawn here; the address is left to a component for `link`.
      return h('span', { key }, drawInline(node.children, surface))
    case 'inline_code':
      return h('code', { key }, node.code)
    case 'hardbreak':
      return h('br', { key })
    case 'image':
      return h(MarkdownImage, { key, node })
    case 'math_inline':
    case 'math_block':
      return h(MathNode, { key, node })
    case 'html_inline':
    case 'html_block':
      // Tag and attributes are used as they stand, so the allow-list has to be applied before the
      // node gets here.
      return h(node.tag, { key, ...node.attributes }, drawInline(node.children, surface))
    case 'paragraph':
      return h('p', { key }, drawInline(node.children, surface))
    case 'tight_text':
      return h('div', { key }, drawInline(node.children, surface))
    case 'heading':
      return h(`h${node.level}`, { key }, drawInline(node.children, surface))
    case 'thematic_break':
      return h('hr', { key })
    case 'blockquote':
      return h('blockquote', { key }, drawBlocks(node.children, surface))
    case 'list': {
      // An ordered list from 3 gets `start="3"`; one from 1, or an unordered one, gets no
      // attribute.
      const start = node.ordered && node.start !== 1 ? node.start : undefined
      return h(node.ordered ? 'ol' : 'ul', { key, start }, drawBlocks(node.children, surface))
    }
    case 'list_item':
      return h(
        'li',
        { key, class: isTask(node.children) ? 'md-task' : undefined },
        drawBlocks(node.children, surface),
      )
    case 'table':
      // Rows are drawn as blocks, so a table that grows draws only the rows whose nodes are new.
      return h('div', { key, class: 'md-table' }, [h('table', drawBlocks(node.children, surface))])
    case 'table_row': {
      const tag = node.header ? 'th' : 'td'
      return h(
        'tr',
        { key },
        node.cells.map((cell, column) => drawCell(tag, cell, column, surface)),
      )
    }
    case 'footnote':
      // The anchor is made up here and sent through `drawNode`, so that a component from the table
      // can draw it. Without one it is an empty span.
      return h('div', { key, id: `fnref--${node.id}`, class: 'md-footnote' }, [
        h('span', node.id),
        h('div', drawBlocks(node.children, surface)),
        drawNode({ type: 'footnote_anchor', id: node.id }, 1, surface),
      ])
    case 'code_block':
    case 'shell':
    case 'mermaid':
      return h('pre', { key }, node.code)
    default:
      // A footnote reference without a component shows its markup; a checkbox has no `raw` and
      // leaves an empty span.
      return h('span', { key }, 'raw' in node ? node.raw : '')
  }
}

/** A piece of a long source. It ends at a line break where there is one, else at a blank. */
const SOURCE_PIECE = /[^]{1,2000}$|[^]{1000,2000}\n|[^]{1000,2000} |[^]{1,1000}/gu

/** A long source is drawn in pieces, of which the browser lays out only those in sight. */
function drawSource(content: string) {
  // 4500 characters without a break or a blank give pieces of 1000, 1000, 1000 and 1500, since up
  // to 2000 may remain for the last. The `u` flag keeps surrogate pairs whole. Empty content
  // matches nothing and is returned as it is.
  const pieces = content.match(SOURCE_PIECE) ?? []
  return pieces.length > 1 ? pieces.map((piece, key) => h('span', { key }, piece)) : content
}

const drawCell = (tag: 'th' | 'td', { align, children }: TableCell, key: number, surface: Surface) =>
  h(tag, { key, align: align || undefined }, drawInline(children, surface))

/**
 * The checkbox has to be the first node inside the item's first child, such as its paragraph.
 */
function isTask([first]: readonly MarkdownNode[]): boolean {
  return first !== undefined && 'children' in first && first.children[0]?.type === 'checkbox'
}

function drawWith(component: Component, node: MarkdownNode, key: number, surface: Surface): VNode {
  // A functional component is only a function of its props: calling it spares an instance for every few words.
  if (typeof component === 'function') {
    // No component instance means no slots, no `emit` and no check of the props. The key travels
    // in `attrs`, so the function has to pass these on to the node it returns.
    return (component as FunctionalComponent<{ node: MarkdownNode }>)({ node }, {
      attrs: { key },
    } as never) as VNode
  }
  const props: Record<string, unknown> = { key, node }
  // Other types don't get these extras: props a component doesn't declare would end up as
  // attributes on its element.
  if (node.type === 'link') Object.assign(props, { indexKey: key, customId: surface.renderId })
  if (node.type === 'mermaid') Object.assign(props, { loading: node.loading, isDark: surface.isDark })
  return h(component, props)
}
