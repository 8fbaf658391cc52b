/*
 * Turns a flat run of tokens into nested nodes by means of a stack of frames. Text gathers in one
 * string until a token comes that needs a node of its own, and is then flushed into the top frame.
 * An opening mark or tag pushes a frame; its end pops it, builds the node from the collected
 * children and adds that to the frame below. The bottom frame therefore holds the result once the
 * others are closed.
 */
import type { Token } from 'markdown-it'
import { inlineHtmlTag } from './html-nodes'
import { type MarkdownNode, plainText } from './nodes'

/**
 * `closing` names what ends the frame: a token type such as "strong_close", or the end tag of an
 * HTML element. Both kinds share one stack.
 */
type Frame = { closing: string; children: MarkdownNode[]; finish: (children: MarkdownNode[]) => MarkdownNode }

/** Thousands of tags or emphases in one another would exhaust the stack when they are drawn. */
const MAX_DEPTH = 50
const SPANS = { strong: 'strong', em: 'emphasis', s: 'strikethrough' } as const

/** Nodes of one run of text. `arriving`: more may follow at its end. */
export function inlineNodes(tokens: readonly Token[], arriving: boolean): MarkdownNode[] {
  // The bottom frame is never popped, since the loops that close frames stop above it. Its
  // `finish` is there for the type alone.
  const frames: Frame[] = [{ closing: '', children: [], finish: () => ({ type: 'hardbreak' }) }]
  function add(node: MarkdownNode) {
    frames.at(-1)!.children.push(node)
  }
  function open(closing: string, finish: Frame['finish']) {
    frames.push({ closing, children: [], finish })
  }
  const close = () => {
    const { children, finish } = frames.pop()!
    add(finish(children))
  }

  /** Open emphases below the depth limit, whose marks show as text. */
  let tooDeep = 0
  let text = ''
  const flush = () => {
    if (text) add({ type: 'text', content: ownCopy(text) })
    text = ''
  }

  for (const [index, token] of tokens.entries()) {
    if (token.type === 'text') {
      text += token.content
      continue
    }
    if (token.type === 'softbreak') {
      text += '\n'
      continue
    }
    // With 50 frames on the stack, a further "**" adds 1 to `tooDeep` and stays text. Its closing
    // "**" takes the 1 off again and is text too, so it can't close an outer frame by mistake.
    if (token.tag in SPANS && (tooDeep > 0 || (token.nesting > 0 && frames.length >= MAX_DEPTH))) {
      tooDeep += token.nesting
      text += token.markup
      continue
    }
    const isTag = token.type === 'html_inline' && frames.length < MAX_DEPTH
    const tag = isTag ? inlineHtmlTag(token.content) : undefined
    if (token.type === 'html_inline' && !tag) {
      text += token.content
      continue
    }
    // Must come before frames change, or the text would land in the wrong parent.
    flush()

    if (tag) {
      const { node } = tag
      if (tag.closes) {
        // An end tag that no frame waits for is dropped. Otherwise the frames above the matching
        // one are finished first, so that nodes stay properly nested.
        if (frames.some(({ closing }) => closing === `</${tag.tag}>`)) {
          while (frames.at(-1)!.closing !== `</${tag.tag}>`) close()
          close()
        }
      } else if (node?.type === 'html_inline' && node.tag !== 'br' && node.tag !== 'wbr') {
        open(`</${node.tag}>`, (children) => ({ ...node, children }))
      } else if (node?.type === 'link') {
        open('</a>', (children) => ({ ...node, children, text: plainText(children) }))
      } else if (node) add(node)
    } else if (token.nesting < 0) {
      // Finishes HTML elements left open inside an emphasis or link together with it.
      while (frames.length > 1 && frames.at(-1)!.closing !== token.type) close()
      if (frames.length > 1) close()
    } else if (token.type === 'link_open') {
      const href = ownCopy(String(token.attrGet('href') ?? ''))
      const title = String(token.attrGet('title') ?? '')
      // An address that isn't marked up ends where the text does, for now.
      const cutShort = arriving && token.info === 'auto' && index + 3 >= tokens.length
      const loading = cutShort || token.meta?.loading === true
      open('link_close', (children) => ({
        type: 'link',
        href,
        title,
        text: plainText(children),
        children,
        loading,
      }))
    } else if (token.nesting > 0) {
      const type = SPANS[token.tag as keyof typeof SPANS]
      open(token.type.replace('open', 'close'), (children) => ({ type, children }))
    } else {
      const node = leafNode(token)
      if (node) add(node)
    }
  }
  flush()
  while (frames.length > 1) close()
  return frames[0]!.children
}

function leafNode(token: Token): MarkdownNode | undefined {
  const content = ownCopy(token.content)
  switch (token.type) {
    case 'code_inline':
      return { type: 'inline_code', code: content, raw: token.markup + content + token.markup }
    case 'math_inline': {
      const { close, loading } = token.meta as { close: string; loading: boolean }
      return { type: 'math_inline', content, raw: token.markup + content + close, loading }
    }
    case 'footnote_reference':
      return { type: 'footnote_reference', id: content, raw: token.markup }
    case 'image': {
      const src = ownCopy(String(token.attrGet('src') ?? ''))
      const title = String(token.attrGet('title') ?? '') || undefined
      // Marks inside the description are parsed and then flattened, as `alt` holds a plain string.
      return { type: 'image', src, alt: plainText(inlineNodes(token.children ?? [], false)), title }
    }
    case 'hardbreak':
      return { type: 'hardbreak' }
    default:
      return undefined
  }
}

/** A copy of a slice. The slice itself would keep the whole text that it was cut from in memory. */
export const ownCopy = (slice: string) => (slice.length < 13 ? slice : ` ${slice}`.slice(1))
