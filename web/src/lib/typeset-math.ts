import katex from 'katex'
import 'katex/dist/katex.min.css'

const MAX_LENGTH = 10_000

/** A formula as HTML; nothing if it can't be read. */
export function typesetMath(source: string, displayMode: boolean): string | undefined {
  if (source.length > MAX_LENGTH) return undefined
  const options = { displayMode, trust: false, strict: 'ignore', maxSize: 50 } as const
  try {
    return katex.renderToString(source, options)
  } catch {
    return source.includes('$') ? typesetWithDollars(source, options) : undefined
  }
}

/** A lone dollar in a formula means money. */
function typesetWithDollars(source: string, options: katex.KatexOptions): string | undefined {
  try {
    return katex.renderToString(source.replace(/(?<!\\)\$/g, '\\$'), options)
  } catch {
    return undefined
  }
}
