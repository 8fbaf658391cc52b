/** The headings of a Markdown text as the editor's outline, which sticky scroll and "go to symbol" read. */
import type { languages } from 'monaco-editor/editor'

export type Heading = { name: string; level: number; line: number; lastLine: number; children: Heading[] }

const FENCE = /^\s*(`|~)\1\1/
const HEADING = /^(#{1,6})\s/

/** Drops the run of "#" that may close a heading. */
function headingName(text: string): string {
  let end = text.length
  while (text[end - 1] === '#') end -= 1
  return /\s/.test(text.charAt(end - 1)) ? text.slice(0, end).trimEnd() : text
}

/** The headings of a text, nested by their level. Lines count from 1. */
export function outlineMarkdown(lines: readonly string[]): Heading[] {
  const roots: Heading[] = []
  const open: Heading[] = []
  let fence: string | undefined
  for (const [index, text] of lines.entries()) {
    const mark = FENCE.exec(text)?.[1]
    if (mark && !fence) fence = mark
    else if (mark === fence) fence = undefined
    const level = mark || fence ? 0 : (HEADING.exec(text)?.[1]?.length ?? 0)
    const name = level > 0 && headingName(text.slice(level).trim())
    if (!name) continue

    while (open.length > 0 && open.at(-1)!.level >= level) open.pop()!.lastLine = index
    const heading: Heading = { name, level, line: index + 1, lastLine: lines.length, children: [] }
    const siblings = open.at(-1)?.children ?? roots
    siblings.push(heading)
    open.push(heading)
  }
  return roots
}

export function registerMarkdownOutline(api: typeof languages) {
  api.registerDocumentSymbolProvider('markdown', {
    displayName: 'Markdown headings',
    provideDocumentSymbols(model) {
      const span = (first: number, last: number) => ({
        startLineNumber: first,
        startColumn: 1,
        endLineNumber: last,
        endColumn: model.getLineMaxColumn(last),
      })
      const toSymbol = ({ name, line, lastLine, children }: Heading): languages.DocumentSymbol => ({
        name,
        detail: '',
        kind: api.SymbolKind.String,
        tags: [],
        range: span(line, lastLine),
        selectionRange: span(line, line),
        children: children.map(toSymbol),
      })
      return outlineMarkdown(model.getLinesContent()).map(toSymbol)
    },
  })
}
