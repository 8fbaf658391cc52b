/** Colours code. Everything heavy is loaded with the first request, each language and theme when first named. */
import { createHighlighterCore, type GrammarState, type HighlighterCore, type ThemedToken } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'
import { bundledLanguages } from 'shiki/langs'
import { bundledThemes } from 'shiki/themes'
import { escapeHtml } from '@/utils/escape-html'

export type CodeThemes = { light: string; dark: string }
/** Characters [start, end) of a line. */
export type InlineMark = { line: number; start: number; end: number }
export type CodeRequest = { code: string; language: string; themes: CodeThemes; marks?: InlineMark[] }

const PLAIN = 'plaintext'
/** Longer code, and longer lines, stay plain: colouring them takes too long. */
const MAX_COLOURED = 200_000
const MAX_COLOURED_LINE = 5_000
/**
 * The time limit for one line, after which its rest stays plain. A grammar's first use takes long on a busy computer.
 */
const MAX_MS_FOR_LINE = 10_000

let creation: Promise<HighlighterCore> | undefined
const loads = new Map<string, Promise<boolean>>()

export async function renderCode({ code, language, themes, marks }: CodeRequest): Promise<string> {
  creation ??= createHighlighterCore({ engine: createJavaScriptRegexEngine({ forgiving: true }) })
  const highlighter = await creation
  const [isKnown] = await Promise.all([
    load(`language ${language}`, () => highlighter.loadLanguage(named(bundledLanguages, language))),
    load(`theme ${themes.light}`, () => highlighter.loadTheme(named(bundledThemes, themes.light))),
    load(`theme ${themes.dark}`, () => highlighter.loadTheme(named(bundledThemes, themes.dark))),
  ])
  const lang = isKnown && code.length <= MAX_COLOURED ? language : PLAIN
  const options = {
    lang,
    themes,
    defaultColor: 'light-dark()',
    tokenizeMaxLineLength: MAX_COLOURED_LINE,
    tokenizeTimeLimit: MAX_MS_FOR_LINE,
  } as const
  if (!marks) return renderGrowingCode(highlighter, code, options)
  return highlighter.codeToHtml(code, {
    ...options,
    transformers: [{ tokens: (lines) => lines.map((line) => line.map(plainStyle)) }],
    decorations: marks.map(({ line, start, end }) => ({
      start: { line, character: start },
      end: { line, character: end },
      alwaysWrap: true,
      properties: { class: 'diff-inline' },
    })),
  })
}

/** Loads a language or a theme once. One that failed isn't loaded again. */
function load(what: string, start: () => Promise<unknown>): Promise<boolean> {
  let loading = loads.get(what)
  if (!loading) {
    loading = Promise.resolve()
      .then(start)
      .then(
        () => true,
        () => false,
      )
    loads.set(what, loading)
  }
  return loading
}

function named<T>(bundled: Record<string, T>, name: string): T {
  const found = Object.hasOwn(bundled, name) ? bundled[name] : undefined
  if (!found) throw new Error(`"${name}" is not a bundled language or theme`)
  return found
}

type Options = {
  lang: string
  themes: CodeThemes
  defaultColor: 'light-dark()'
  tokenizeMaxLineLength: number
  tokenizeTimeLimit: number
}
/** Code that was coloured lately, up to its last whole line. */
type Beginning = { key: string; code: string; lines: string[]; state: GrammarState | undefined }

let recent: Beginning[] = []

/** Colours code that a reply writes line by line: only what came after the last whole line is read. */
function renderGrowingCode(highlighter: HighlighterCore, code: string, options: Options): string {
  const key = `${options.lang} ${options.themes.light} ${options.themes.dark}`
  const known = recent.find((beginning) => beginning.key === key && code.startsWith(beginning.code))
  const wholeLines = code.lastIndexOf('\n') + 1
  const beginning: Beginning = known ?? { key, code: '', lines: [], state: undefined }
  if (wholeLines > beginning.code.length) {
    const added = code.slice(beginning.code.length, wholeLines - 1)
    const { tokens, grammarState } = highlighter.codeToTokens(added, {
      ...options,
      grammarState: beginning.state,
    })
    beginning.lines.push(...tokens.map(lineHtml))
    beginning.code = code.slice(0, wholeLines)
    beginning.state = grammarState
  }
  recent = [beginning, ...recent.filter((other) => other !== beginning)].slice(0, 8)

  const rest = code.slice(wholeLines)
  const { tokens, fg, bg } = highlighter.codeToTokens(rest, { ...options, grammarState: beginning.state })
  const lines = [...beginning.lines, ...tokens.map(lineHtml)]
  const style = `color:${color(fg)};background-color:${color(bg)}`
  return `<pre class="shiki" style="${style}"><code>${lines.join('\n')}</code></pre>`
}

function lineHtml(tokens: ThemedToken[]): string {
  let html = '<span class="line">'
  for (const token of tokens) {
    const style = Object.entries(plainStyle(token).htmlStyle ?? {}).map(([name, value]) => `${name}:${value}`)
    const text = escapeHtml(token.content)
    html += style.length > 0 ? `<span style="${style.join(';')}">${text}</span>` : text
  }
  return `${html}</span>`
}

/** The colours of both themes in one value; italics and the like as soon as one of the two asks for them. */
function plainStyle(token: ThemedToken): ThemedToken {
  const style: Record<string, string> = {}
  for (const [name, value] of Object.entries(token.htmlStyle ?? {})) {
    if (!name.startsWith('--')) style[name] = value
    const property = /(?:font|text)-\w+$/.exec(name)?.[0]
    if (property && value !== 'inherit') style[property] = value
  }
  return { ...token, htmlStyle: style }
}

/** The colour without the custom properties that follow it. */
const color = (value = 'inherit') => value.split(';', 1)[0]!
