/** Takes everything that could run, load or submit out of a rendered Word document. */
import { asText } from '@/utils/records'

export const SVG_NS = 'http://www.w3.org/2000/svg'

const words = (...lines: string[]) => new Set(lines.join(' ').split(' '))
/**
 * Names are in lower case, to match tagOf. A blocked element goes with its whole content:
 * "<form><b>c</b></form>" leaves nothing.
 */
const BLOCKED_TAGS = words(
  'script iframe frame frameset object embed applet form input button select textarea option optgroup meta link base',
  'portal template noscript audio video source track xmp noembed noframes plaintext title annotation-xml',
)
/**
 * Removed whatever their value is, unlike the address attributes below, which stay when
 * safeAddress accepts the value.
 */
const BLOCKED_ATTRS = words(
  'srcdoc srcset formaction action ping background dynsrc lowsrc poster xlink:actuate',
)
const ADDRESS_ATTRS = words('src href xlink:href')
const SAFE_IMG_DATA_URL_RE =
  /^data:image\/(?:png|jpe?g|gif|webp|bmp|svg\+xml|x-icon|vnd\.microsoft\.icon|tiff|avif)(?:;[a-z0-9.+-]+=[^;,]*)*;base64,[a-z0-9+/=]+$/i
// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/

/**
 * The local name leaves out a prefix, and lower case is needed because SVG names such as
 * foreignObject keep their capitals.
 */
const tagOf = (element: Element) => element.localName.toLowerCase()
const isFragment = (value: string) =>
  value.length > 1 && value.startsWith('#') && !CONTROL_CHARACTER.test(value)

/** A web or mail address as it was written, or undefined for anything else. */
export function normalizeSafeExternalHref(raw: unknown): string | undefined {
  const href = asText(raw).trim()
  // The URL parser ignores tabs and line breaks, so canParse alone would accept an address with a
  // tab inside the host. "/api/x" fails for want of a scheme.
  const isSafe = /^(?:https?|mailto):/i.test(href) && !CONTROL_CHARACTER.test(href) && URL.canParse(href)
  return isSafe ? href : undefined
}

function stripNonContentNodes(parent: Node) {
  // Walks a copy, because removing a node from the live list would make the loop skip its
  // neighbour.
  for (const node of Array.from(parent.childNodes)) {
    if (node.nodeType === Node.COMMENT_NODE || node.nodeType === Node.PROCESSING_INSTRUCTION_NODE)
      node.remove()
    else stripNonContentNodes(node)
  }
}

function sanitizeStyleElement(style: Element) {
  for (const name of style.getAttributeNames()) if (name !== 'type') style.removeAttribute(name)
  // A style's text is written out unescaped, so it could close its own element.
  style.textContent = style.textContent.replaceAll('</', '\\3c /')
}

/** Text boxes of drawings are foreign objects; anywhere else one changes how the markup is parsed again. */
function isTextBox({ namespaceURI, parentElement: parent }: Element) {
  // Both the element and its parent must be SVG. One without a parent is no text box, nor is one
  // directly inside another foreign object.
  return namespaceURI === SVG_NS && parent?.namespaceURI === SVG_NS && tagOf(parent) !== 'foreignobject'
}

function safeAddress(tag: string, attribute: string, value: string): string | undefined {
  // Base64 may be broken by white space, so it is taken out before the test and from the value
  // that is kept: "AA A=" becomes "AAA=". Pictures from the web and fragments are refused.
  if (tag === 'img' || tag === 'image') {
    const compact = value.replace(/\s/g, '')
    return SAFE_IMG_DATA_URL_RE.test(compact) ? compact : undefined
  }
  if (isFragment(value)) return value
  // An outside address is left to the plain href of a link. In xlink:href, or on any other
  // element, only a fragment survives.
  return tag === 'a' && attribute === 'href' ? normalizeSafeExternalHref(value) : undefined
}

function sanitizeAttributes(element: Element, tag: string) {
  for (const attribute of Array.from(element.attributes)) {
    const name = attribute.name.toLowerCase()
    const isBlocked = name.startsWith('on') || BLOCKED_ATTRS.has(name)
    // Other attributes, such as class and style, stay as they are.
    if (!isBlocked && !ADDRESS_ATTRS.has(name)) continue
    const address = isBlocked ? undefined : safeAddress(tag, name, attribute.value.trim())
    if (address) attribute.value = address
    else element.removeAttributeNode(attribute)
  }
  if (tag !== 'a') return
  // Runs after the loop, so it sees the href that was kept. A link without one gives undefined,
  // not false, and so loses target and rel just as a fragment link does.
  if (element.getAttribute('href')?.startsWith('#') === false) {
    element.setAttribute('target', '_blank')
    element.setAttribute('rel', 'noopener noreferrer')
  } else {
    element.removeAttribute('target')
    element.removeAttribute('rel')
  }
}

/**
 * Changes both roots in place. Comments go first, then all but style elements leave the style
 * root, then the body is cleaned element by element.
 */
export function sanitizeDocxDom(styleRoot: Element, bodyRoot: Element) {
  stripNonContentNodes(styleRoot)
  stripNonContentNodes(bodyRoot)
  for (const child of Array.from(styleRoot.childNodes)) {
    if (child instanceof Element && tagOf(child) === 'style') sanitizeStyleElement(child)
    else child.remove()
  }
  for (const element of Array.from(bodyRoot.querySelectorAll('*'))) {
    // The list was made before any removal, so it still holds the descendants of elements that are
    // gone by now.
    if (!bodyRoot.contains(element)) continue
    const tag = tagOf(element)
    if (BLOCKED_TAGS.has(tag) || (tag === 'foreignobject' && !isTextBox(element))) element.remove()
    else if (tag === 'style') sanitizeStyleElement(element)
    else sanitizeAttributes(element, tag)
  }
}
