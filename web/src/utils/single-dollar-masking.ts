/**
 * Hides single dollars from the Markdown parser, which would read the text between two of them as a formula, and puts
 * them back afterwards. In a chat a single dollar is money.
 */
import type { MarkdownIt, Token } from 'markdown-it'

/** Stands for a dollar: the first character of the private use area, which ordinary texts never hold. */
export const PH = '\ue000'
export const MASK_RULE = 'tavro_dollar_mask'
export const RESTORE_RULE = 'tavro_dollar_restore'

export function withLiteralSingleDollars(md: MarkdownIt): MarkdownIt {
  const { ruler } = md.core
  const isInstalled = ruler.enable(MASK_RULE, true).length > 0
  if (isInstalled) return md
  ruler.before('inline', MASK_RULE, ({ tokens }) => {
    for (const token of tokens) {
      if (token.type === 'inline') token.content = maskSingleDollars(token.content)
    }
  })
  ruler.after('inline', RESTORE_RULE, ({ tokens }) => {
    walkTokens(tokens, (token) => {
      const isMath = token.type === 'math_inline' || token.type === 'math_block'
      restoreToken(token, isMath ? '\\$' : '$')
    })
  })
  return md
}

export function maskSingleDollars(content: string): string {
  if (!content.includes('$')) return content
  let masked = ''
  for (let at = 0; at < content.length;) {
    const next = endOfPiece(content, at)
    const piece = content.slice(at, next)
    const isDollar = piece === '$' || (piece === '\\$' && content[next] !== '$')
    masked += isDollar ? PH : piece
    at = next
  }
  return masked
}

/** The end of the piece at `at`: a code span, an escaped character, a run of dollars or backticks, or one character. */
function endOfPiece(content: string, at: number): number {
  switch (content[at]) {
    case '`':
      return endOfCodeSpan(content, at)
    case '$':
      return endOfRun(content, at)
    case '\\':
      return Math.min(at + 2, content.length)
    default:
      return at + 1
  }
}

function endOfRun(content: string, start: number): number {
  let end = start
  while (content[end] === content[start]) end++
  return end
}

function endOfCodeSpan(content: string, start: number): number {
  const opened = endOfRun(content, start)
  for (let run = content.indexOf('`', opened); run >= 0;) {
    const end = endOfRun(content, run)
    if (end - run === opened - start) return end
    run = content.indexOf('`', end)
  }
  return opened
}

export function restoreToken(token: Token, replacement: string) {
  if (token.content) token.content = token.content.replaceAll(PH, () => replacement)
  const raw = (token as { raw?: unknown }).raw
  if (typeof raw === 'string') Object.assign(token, { raw: raw.replaceAll(PH, () => replacement) })
  for (const attribute of token.attrs ?? []) {
    // Addresses reach the token percent-encoded.
    const [, value] = attribute
    if (typeof value === 'string') attribute[1] = value.replace(/\ue000|%EE%80%80/g, () => replacement)
  }
}

export function walkTokens(tokens: readonly Token[], visit: (token: Token) => void) {
  for (const token of tokens) {
    visit(token)
    if (token.children?.length) walkTokens(token.children, visit)
  }
}
