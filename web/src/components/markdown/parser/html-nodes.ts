/**
 * HTML in a text becomes nodes of an allow-list, never markup: there is nothing left that could run, load a frame or
 * reach over the page, and its links and pictures are treated like all others.
 */
import { type HtmlNode, type MarkdownNode, plainText } from './nodes'

const INLINE = new Set(
  'abbr b bdi bdo br cite code del dfn em i ins kbd mark q rp rt ruby s samp small span strong sub sup u var wbr'.split(
    ' ',
  ),
)
const BLOCK = new Set(
  `address article aside blockquote caption center dd details div dl dt figcaption figure footer h1 h2 h3 h4 h5 h6
  header hr li main nav ol p pre section summary table tbody td tfoot th thead tr ul`.split(/\s+/),
)
/** Tags whose content is not meant to be read. */
const SILENT = new Set(
  'script style template noscript iframe object embed title head svg math select textarea'.split(' '),
)
const ATTRIBUTES = new Set(['align', 'colspan', 'rowspan', 'start', 'open', 'dir', 'lang'])
const VOID = new Set(['br', 'hr', 'wbr'])
const RUNS_IN_LINE = new Set<MarkdownNode['type']>(['text', 'html_inline', 'link', 'image'])
const MAX_DEPTH = 60
/** The browser's parser looks through all open tags for each new one. */
const MAX_TAGS = 6000
/**
 * When these tags are left open, the browser copies them into every later paragraph, thousands times thousands. Under
 * another name it doesn't.
 */
const CARRIED_OVER = /<(\/?)(b|big|code|em|font|i|nobr|s|small|strike|strong|tt|u)(?=[\s/>])/gi
const ALIAS = 'md-'

/** The element that stands in the HTML for a block of Markdown. */
const SLOT = 'markdown-slot'

/** The blocks that have not found their slot yet, by its number. */
type Slots = Map<string, MarkdownNode>

const hasTooManyTags = (html: string) => html.split('<').length > MAX_TAGS

export function blockHtmlNodes(html: string, slots?: Slots): MarkdownNode[] {
  if (hasTooManyTags(html)) return [{ type: 'source', content: html }]
  // A template loads and runs nothing.
  const template = document.createElement('template')
  template.innerHTML = html.replace(CARRIED_OVER, `<$1${ALIAS}$2`)
  return withoutIndentation(childNodes(template.content, 0, false, slots))
}

/** Pieces of HTML with blocks of Markdown between them, each block inside the tags that are open at its place. */
export function mixedHtmlNodes(parts: readonly (string | MarkdownNode)[]): MarkdownNode[] {
  const slots: Slots = new Map()
  const html = parts
    .map((part, index) => {
      if (typeof part === 'string') return part
      slots.set(String(index), part)
      return `<${SLOT} id="${index}"></${SLOT}>`
    })
    .join('')
  if (hasTooManyTags(html)) {
    return parts.map((part) => (typeof part === 'string' ? { type: 'source', content: part } : part))
  }
  // A comment or a script that was left open swallows the slots after it.
  return [...blockHtmlNodes(html, slots), ...slots.values()]
}

/** A disclosure from the HTML that opens it and the blocks that follow. One that is never closed hides nothing. */
export function detailsNode(opening: string, body: MarkdownNode[], isClosed: boolean): HtmlNode {
  const [head] = blockHtmlNodes(opening)
  const { attributes = {}, children = head ? [head] : [] }: Partial<HtmlNode> =
    head?.type === 'html_block' ? head : {}
  return {
    type: 'html_block',
    tag: 'details',
    attributes: isClosed ? attributes : { ...attributes, open: '' },
    children: [...children, ...body],
  }
}

/** One tag between words; undefined if it isn't on the list, and so was probably meant to be read. */
export function inlineHtmlTag(
  html: string,
): { tag: string; closes: boolean; node?: MarkdownNode } | undefined {
  if (html.startsWith('<!--')) return { tag: '', closes: true }
  const [, slash, name = ''] = /^<(\/?)([a-z][\w-]*)/i.exec(html) ?? []
  const tag = name.toLowerCase()
  if (tag !== 'a' && tag !== 'img' && !INLINE.has(tag)) return undefined
  if (slash) return { tag, closes: true }
  const hasAddress = tag === 'a' || tag === 'img'
  const node = hasAddress ? blockHtmlNodes(html)[0] : undefined
  return { tag, closes: false, node: node ?? { type: 'html_inline', tag, attributes: {}, children: [] } }
}

function childNodes(parent: Node, depth: number, keepsBlanks: boolean, slots?: Slots): MarkdownNode[] {
  return [...parent.childNodes].flatMap((child): MarkdownNode[] => {
    if (child instanceof Element) return elementNodes(child, depth, keepsBlanks, slots)
    if (child.nodeType !== Node.TEXT_NODE) return []
    const text = child.nodeValue ?? ''
    return [{ type: 'text', content: keepsBlanks ? text : text.replace(/[ \t\n]+/g, ' ') }]
  })
}

/** A chat draws the blanks of its texts. Those next to a block or a line break only lay out the source. */
function withoutIndentation(nodes: MarkdownNode[]): MarkdownNode[] {
  const endsLine = (node?: MarkdownNode) =>
    !node || !RUNS_IN_LINE.has(node.type) || (node.type === 'html_inline' && node.tag === 'br')
  return nodes.flatMap((node, index): MarkdownNode[] => {
    if (node.type !== 'text') return [node]
    let { content } = node
    if (endsLine(nodes[index - 1])) content = content.replace(/^ /, '')
    if (endsLine(nodes[index + 1])) content = content.replace(/ $/, '')
    return content ? [{ type: 'text', content }] : []
  })
}

function elementNodes(element: Element, depth: number, inPre: boolean, slots?: Slots): MarkdownNode[] {
  const tag = element.tagName.toLowerCase().replace(ALIAS, '')
  if (SILENT.has(tag)) return []
  if (depth > MAX_DEPTH) return [{ type: 'text', content: element.textContent ?? '' }]
  const block = tag === SLOT && slots?.get(element.id)
  if (block) {
    slots?.delete(element.id)
    return [block]
  }
  if (tag === 'img') {
    const width = element.getAttribute('width') ?? undefined
    return [
      {
        type: 'image',
        src: element.getAttribute('src') ?? '',
        alt: element.getAttribute('alt') ?? '',
        width,
      },
    ]
  }
  const keepsBlanks = inPre || tag === 'pre'
  const inside = childNodes(element, depth + 1, keepsBlanks, slots)
  const children = BLOCK.has(tag) && !keepsBlanks ? withoutIndentation(inside) : inside
  if (tag === 'a') {
    const href = element.getAttribute('href') ?? ''
    const title = element.getAttribute('title') ?? ''
    return [{ type: 'link', href, title, text: plainText(children), children, loading: false }]
  }
  const isBlock = BLOCK.has(tag)
  if (!isBlock && !INLINE.has(tag)) return children
  const attributes: Record<string, string> = {}
  for (const { name, value } of element.attributes) if (ATTRIBUTES.has(name)) attributes[name] = value
  return [
    {
      type: isBlock ? 'html_block' : 'html_inline',
      tag,
      attributes,
      children: VOID.has(tag) ? [] : children,
    },
  ]
}
