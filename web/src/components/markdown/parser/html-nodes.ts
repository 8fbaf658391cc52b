/**
 * HTML in a text becomes nodes of an allow-list, never markup: there is nothing left that could run, load a frame or
 * reach over the page, and its links and pictures are treated like all others.
 */
import { type MarkdownNode, plainText } from './nodes'

const INLINE = new Set(
  'abbr b bdi bdo br cite code del dfn em i ins kbd mark q rp rt ruby s samp small span strong sub sup u var wbr'.split(
    ' ',
  ),
)
const BLOCK = new Set(
  `address article aside blockquote caption center dd details div dl dt figcaption figure footer h1 h2 h3 h4 h5 h6
  header hr li main nav ol p pre section summary table tbody td tfoot th thead tr ul`.split(/\s+/),
)
/** Nobody reads what stands inside these. */
const SILENT = new Set(
  'script style template noscript iframe object embed title head svg math select textarea'.split(' '),
)
const ATTRIBUTES = new Set(['align', 'colspan', 'rowspan', 'start', 'open', 'dir', 'lang'])
const VOID = new Set(['br', 'hr', 'wbr'])
const MAX_DEPTH = 60

export function blockHtmlNodes(html: string): MarkdownNode[] {
  // Markdown may stand between the tags of a disclosure, in blocks of its own: then nothing can be folded away.
  const isCut = /<details\b/i.test(html) && !/<\/details\b/i.test(html)
  const whole = isCut ? html.replace(/<(\/?)(?:details|summary)\b/gi, '<$1div') : html
  return childNodes(new DOMParser().parseFromString(whole, 'text/html').body, 0)
}

/** One tag between words. `undefined`: not on the list, so it was probably meant to be read. */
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

function childNodes(parent: Node, depth: number): MarkdownNode[] {
  const nodes: MarkdownNode[] = []
  for (const child of parent.childNodes) {
    if (child.nodeType === Node.TEXT_NODE) nodes.push({ type: 'text', content: child.nodeValue ?? '' })
    else if (child instanceof Element) nodes.push(...elementNodes(child, depth))
  }
  return nodes
}

function elementNodes(element: Element, depth: number): MarkdownNode[] {
  const tag = element.tagName.toLowerCase()
  if (SILENT.has(tag)) return []
  if (depth > MAX_DEPTH) return [{ type: 'text', content: element.textContent ?? '' }]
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
  const children = childNodes(element, depth + 1)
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
