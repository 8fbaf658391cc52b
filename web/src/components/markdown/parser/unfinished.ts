/**
 * While a text arrives, its end is cut anywhere: in the middle of `**bold`, of a link, of a table's head. These
 * rules show what it is about to become, so that no bare markup flashes by.
 */
import type { Delimiter, MarkdownIt, StateInline } from 'markdown-it'

const BACKTICK = 96
const TILDE = 126
/** Markers are short; the patterns that find them take long on a long line. */
const MAX_MARKER_LENGTH = 200
/** Ordinary text never opens more at once; further marks are text. */
const MAX_OPEN_EMPHASIS = 8

/** Removes markers at the end that nothing follows yet, since their meaning is still open. */
export function trimBlockEnd(source: string): string {
  const lineStart = source.lastIndexOf('\n') + 1
  const line = source.slice(lineStart)
  if (endsInsideFence(source)) return /^[ \t>]*(`+|~+)$/.test(line) ? source.slice(0, lineStart) : source
  const table = completeTableHead(source, lineStart)
  if (table) return table
  // A marker alone would turn the line above into a heading, or open a list, a quote or a code block too early.
  const isMarker =
    /^(?:[ \t>]|[-*+] |\d{1,9}[.)] )*(?:[-=*+#>:|]+|\d{1,9}[.)]?|`{1,2}|~{1,2}|`{3,}[^`]*|~{3,}.*|\$|\\\[?|\[(?:\^[^\]]*\]?:?)?)?[ \t]*$/
  return line.length <= MAX_MARKER_LENGTH && isMarker.test(line) ? source.slice(0, lineStart) : source
}

function endsInsideFence(source: string): boolean {
  let open = ''
  for (const [, marker = '', rest = ''] of source.matchAll(
    /^[ \t>]*(?:[-*+][ \t]+|\d+[.)][ \t]+)?(`{3,}|~{3,})(.*)\n/gm,
  )) {
    if (!open) open = marker
    else if (marker.startsWith(open) && !rest.trim()) open = ''
  }
  return open !== ''
}

/** Completes a first row of cells to a table, before the line that makes it one has arrived. */
function completeTableHead(source: string, lineStart: number): string | undefined {
  const onRule = /^[ \t]*(?:\|[ \t:|-]*)?$/.test(source.slice(lineStart)) && lineStart > 0
  const headStart = onRule ? source.lastIndexOf('\n', lineStart - 2) + 1 : lineStart
  const headLine = source.slice(headStart, onRule ? lineStart - 1 : undefined)
  const head = headLine.trim()
  if (!head.startsWith('|') || head.length < 2) return undefined
  const lineAbove = source.slice(source.lastIndexOf('\n', headStart - 2) + 1, headStart)
  if (lineAbove.includes('|')) return undefined
  // The indent says which list item the table belongs to.
  const indent = headLine.slice(0, headLine.indexOf('|'))
  const columns = head
    .replace(/\\\|/g, '')
    .replace(/^\||\|$/g, '')
    .split('|').length
  return `${source.slice(0, headStart)}${indent}${head}\n${indent}${'|-'.repeat(columns)}|`
}

export function trimInlineEnd(source: string): string {
  const isCheckbox = /^\[[ xX]?\]?$/.test(source)
  if (isCheckbox) return ''
  const marker = /(?:(?<!\\)[*_~`]+|\\|!?\[(?:\^\w*)?|(?<!\S)(?:!|\$+)|<\/?[\w-]{0,20})$/
  return source.slice(0, -MAX_MARKER_LENGTH) + source.slice(-MAX_MARKER_LENGTH).replace(marker, '')
}

/** Rules that act only on the last piece of an arriving text, marked by `env.arriving`. */
export function useUnfinishedMarkup(md: MarkdownIt) {
  md.inline.ruler.before('backticks', 'unfinished_code', unfinishedCode)
  md.inline.ruler.after('link', 'unfinished_link', unfinishedLink)
  md.inline.ruler2.after('balance_pairs', 'unfinished_emphasis', (state) => {
    if (state.env.arriving) closeEmphasis(state)
  })
}

function unfinishedCode(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax } = state
  if (!state.env.arriving || src.charCodeAt(pos) !== BACKTICK) return false
  const marker = /^`+/.exec(src.slice(pos))![0]
  const start = pos + marker.length
  if (start >= posMax || new RegExp(`(?<!\`)${marker}(?!\`)`).test(src.slice(start, posMax))) return false
  if (!silent) {
    const token = state.push('code_inline', 'code', 0)
    token.markup = marker
    token.content = src.slice(start, posMax)
  }
  state.pos = posMax
  return true
}

/** `[label`, `[label]` and `[label](https://exa`, but not `list[i`. An image waits until its address is whole. */
function unfinishedLink(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax } = state
  if (!state.env.arriving || silent) return false
  const isImage = src.startsWith('![', pos)
  if (!isImage && (src[pos] !== '[' || /[\w)\]]/.test(src[pos - 1] ?? ''))) return false
  const labelStart = pos + (isImage ? 2 : 1)
  const labelEnd = state.md.helpers.parseLinkLabel(state, labelStart - 1, !isImage)
  const address = labelEnd < 0 ? '' : src.slice(labelEnd + 1, posMax)
  if (!/^(?:\([^)]*|\[[^\]]*)?$/.test(address)) return false
  if (!isImage) {
    const open = state.push('link_open', 'a', 1)
    open.attrs = [['href', '']]
    open.meta = { loading: true }
    state.pos = labelStart
    state.posMax = labelEnd < 0 ? posMax : labelEnd
    state.linkLevel++
    state.md.inline.tokenize(state)
    state.linkLevel--
    state.posMax = posMax
    state.push('link_close', 'a', -1)
  }
  state.pos = posMax
  return true
}

function closeEmphasis(state: StateInline) {
  const { delimiters, tokens } = state
  const open: Delimiter[] = []
  for (let i = 0; i < delimiters.length; i++) {
    const delimiter = delimiters[i]!
    if (delimiter.end >= 0) i = delimiter.end
    else if (delimiter.open && opensForSure(delimiter)) open.push(delimiter)
  }
  for (const opener of open.slice(-MAX_OPEN_EMPHASIS).reverse()) {
    const closing = new state.Token('text', '', 0)
    closing.content = tokens[opener.token]!.content
    tokens.push(closing)
    state.tokens_meta.push(undefined)
    opener.end = delimiters.length
    delimiters.push({ ...opener, token: tokens.length - 1, end: -1, open: false, close: true })
  }
}

/** Whether a mark certainly opens an emphasis. In `2*3` the star could go either way. */
const opensForSure = ({ marker, length = 0, close }: Delimiter) => marker === TILDE || length > 1 || !close
