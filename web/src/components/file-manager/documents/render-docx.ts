/** Turns a Word file into markup inside an inert document, where nothing runs or loads before it is cleaned. */
import { type HElement, type Options, parseAsync, renderDocument } from 'docx-preview'
import { getExtension } from '@/utils/file-language'
import { buildDocxSrcdoc } from './docx-srcdoc'
import { sanitizeDocxDom, SVG_NS } from './sanitize-docx'

export type DocxFailure = 'invalid' | 'too-large'
/**
 * A file that can't be shown is a result and not an exception. "invalid" also covers any error
 * thrown while parsing or rendering.
 */
export type DocxRender = { ok: true; srcdoc: string } | { ok: false; reason: DocxFailure }

type PartToAddress = (blob: Blob | null, path?: string) => unknown

/**
 * Counts characters of markup, not bytes of the file: 33,554,432.
 */
const MAX_RENDERED_CHARS = 32 * 1024 * 1024

const DOCX_IMAGE_MIME_BY_EXT = new Map(
  Object.entries({
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    webp: 'image/webp',
    bmp: 'image/bmp',
    svg: 'image/svg+xml',
    ico: 'image/x-icon',
    tif: 'image/tiff',
    tiff: 'image/tiff',
    avif: 'image/avif',
  }),
)

/**
 * useBase64URL matters beyond this file: the sanitizer and the frame's policy accept data
 * addresses for pictures, and would drop blob addresses.
 */
const RENDER_OPTIONS: Partial<Options> = {
  inWrapper: true,
  breakPages: true,
  debug: false,
  experimental: false,
  className: 'docx',
  trimXmlDeclaration: true,
  ignoreLastRenderedPageBreak: true,
  renderHeaders: true,
  renderFooters: true,
  renderFootnotes: true,
  renderEndnotes: true,
  useBase64URL: true,
  renderChanges: false,
  renderComments: false,
  renderAltChunks: false,
}

/** The renderer measures drawings, and an inert document has no layout. */
function giveSafeBoundingBox(element: Element) {
  // Taken before the assignment below puts a new getBBox on the element, which would otherwise
  // call itself. A missing method and one that throws both lead to the empty box.
  const measure = (element as Partial<SVGGraphicsElement>).getBBox?.bind(element)
  const nothing = { x: 0, y: 0, width: 0, height: 0 }
  function getBBox() {
    try {
      return measure?.() ?? nothing
    } catch {
      return nothing
    }
  }
  Object.assign(element, { getBBox })
}

/**
 * Makes the function that the renderer gets as its option h. It turns element descriptions into
 * nodes of the inert document, children first to last, by calling itself.
 */
export function createInertElementFactory(inert: Document) {
  const contentTypes: number[] = [Node.ELEMENT_NODE, Node.TEXT_NODE, Node.DOCUMENT_FRAGMENT_NODE]

  return function build(wanted: HElement | Node | string): Node {
    if (typeof wanted === 'string') return inert.createTextNode(wanted)
    if (wanted instanceof Node) {
      // Comments and other kinds of nodes become an empty fragment, which leaves nothing behind
      // when it is appended.
      if (!contentTypes.includes(wanted.nodeType)) return inert.createDocumentFragment()
      // A node of another document is copied with its subtree, and the original stays where it is.
      return wanted.ownerDocument === inert ? wanted : inert.importNode(wanted, true)
    }
    // What is left in properties after these names is set on the element as DOM properties, not as
    // attributes.
    const { ns, tagName, className, style, children, ...properties } = wanted
    if (tagName === '#comment') return inert.createDocumentFragment()
    const withChildren = (parent: Node) => {
      for (const child of children ?? []) parent.appendChild(build(child))
      return parent
    }
    if (tagName === '#fragment') return withChildren(inert.createDocumentFragment())

    const element = ns ? inert.createElementNS(ns, tagName) : inert.createElement(tagName)
    if (ns === SVG_NS) giveSafeBoundingBox(element)
    // Set as an attribute because className is a read-only object on SVG elements.
    if (className) element.setAttribute('class', className)
    if (typeof style === 'string') element.setAttribute('style', style)
    else if (style) Object.assign((element as HTMLElement).style, style)
    for (const [name, value] of Object.entries(properties)) {
      // Reflect.set returns false for a property without a setter, where a plain assignment would
      // throw in a module and fail the whole rendering.
      if (value !== undefined) Reflect.set(element, name, value)
    }
    return withChildren(element)
  }
}

/** A picture that is used a hundred times is converted once, and one without a type gets that of its extension. */
export function convertPartsOnce(convert: PartToAddress): PartToAddress {
  const addresses = new Map<string, unknown>()
  return (blob, path = '') => {
    if (!blob) return null
    // "/word/media/a.PNG" and "word/media/a.png" both become "word/media/a.png".
    const key = path.replace(/^\/+/, '').toLowerCase()
    // Asks has, not get, so any earlier result counts, even an empty one. If convert returns a
    // promise, later callers share it.
    if (addresses.has(key)) return addresses.get(key)
    const type = blob.type ? undefined : DOCX_IMAGE_MIME_BY_EXT.get(getExtension(key))
    const address = convert(type ? new Blob([blob], { type }) : blob, path)
    // Without a path there is no key. Storing the address anyway would give all unnamed parts the
    // same picture.
    if (key) addresses.set(key, address)
    return address
  }
}

export async function renderDocxBlobToSrcdoc(
  blob: Blob,
  {
    channelToken,
    maxRenderedChars = MAX_RENDERED_CHARS,
  }: { channelToken: string; maxRenderedChars?: number },
): Promise<DocxRender> {
  try {
    const inert = document.implementation.createHTMLDocument('')
    const options = { ...RENDER_OPTIONS, h: createInertElementFactory(inert) }
    const parsed: { documentPart?: unknown; blobToURL: PartToAddress } = await parseAsync(
      await blob.arrayBuffer(),
      options,
    )
    // Parsing can succeed without a main document part, and then there is nothing to render.
    if (!parsed.documentPart) return { ok: false, reason: 'invalid' }
    // Has to be replaced before renderDocument, which asks it for addresses. The original is bound
    // because it is called apart from its object.
    parsed.blobToURL = convertPartsOnce(parsed.blobToURL.bind(parsed))

    const styleRoot = inert.createElement('div')
    const bodyRoot = inert.createElement('div')
    for (const node of await renderDocument(parsed, options)) {
      // The two kinds are kept apart because styles end up in the head and are cleaned by a
      // stricter rule. The name is put in upper case since nodeName does so for HTML elements
      // alone.
      const root = node.nodeName.toUpperCase() === 'STYLE' ? styleRoot : bodyRoot
      root.append(node)
    }
    // Must come before the markup is read below: the frame parses that text in a live document.
    sanitizeDocxDom(styleRoot, bodyRoot)

    const styles = styleRoot.innerHTML
    const body = bodyRoot.innerHTML
    // Styles and body count together, after cleaning and without the frame's own parts. A total of
    // exactly the limit still passes.
    if (styles.length + body.length > maxRenderedChars) return { ok: false, reason: 'too-large' }
    return { ok: true, srcdoc: buildDocxSrcdoc({ styles, body, channelToken }) }
  } catch (error) {
    console.warn('[documents] rendering a Word file failed', error)
    return { ok: false, reason: 'invalid' }
  }
}
